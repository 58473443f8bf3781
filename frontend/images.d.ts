/** The image's address. */
declare module "*.svg" {
  const url: string;
  export default url;
}

/** The image itself, as a `data:` address. */
declare module "*.svg?inline" {
  const url: string;
  export default url;
}

declare module "*.svg?raw" {
  const markup: string;
  export default markup;
}
