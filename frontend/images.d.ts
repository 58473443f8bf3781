/** Importing an image gives its address. */
declare module "*.svg" {
  const url: string;
  export default url;
}

/** With `?inline`, the import gives the image itself, as a `data:` address. */
declare module "*.svg?inline" {
  const url: string;
  export default url;
}

declare module "*.svg?raw" {
  const markup: string;
  export default markup;
}
