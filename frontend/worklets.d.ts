/** The import gives the address of the module, which is built as a file of its own with all that it imports. */
declare module "*?worker&url" {
  const url: string;
  export default url;
}
