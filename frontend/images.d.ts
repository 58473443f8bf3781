/** The image's address. */
declare module "*.svg" {
  const url: string;
  export default url;
}
