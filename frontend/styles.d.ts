/**
 * Lets TypeScript accept imports of stylesheets, which offer no typed exports.
 */
declare module "*.css" {}
