/**
 * Lets TypeScript accept imports of style sheets, without typing their content.
 */
declare module "*.css";
