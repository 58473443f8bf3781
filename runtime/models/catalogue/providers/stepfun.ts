/*
 * Describes StepFun's own models; "step-3.5-flash" is an id of its own, so it is never taken as
 * short for the 2603 model.
 */
import { catalogueProvider, openAiCompatible } from "../catalogueProvider.ts";

export const stepfun = catalogueProvider({
  id: "stepfun",
  name: "StepFun",
  baseUrl: "https://api.stepfun.com/v1",
  isVendor: true,
  compat: openAiCompatible,
  models: [
    ["step-3.5-flash-2603", "Step 3.5 Flash 2603", "reasoning", 256_000, 256_000, [0.1, 0.3, 0.02]],
    ["step-3.5-flash", "Step 3.5 Flash", "reasoning", 256_000, 256_000, [0.1, 0.3, 0.02]],
  ],
});
