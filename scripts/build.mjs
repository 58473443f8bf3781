/*
 * Readies the dependencies first and the pages after them.
 */
import { ensurePages } from "./pages.mjs";
import { ensureDependencies } from "./setup.mjs";

ensureDependencies();
await ensurePages();
