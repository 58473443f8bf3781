import { makeRawSchema, makeSchema, text } from "../../../runtime/loop/inputSchema.ts";
import { reachesNothing } from "../../../runtime/loop/Reach.ts";
import { ifText } from "../../../shared/looseValues.ts";
import type { BackendToolSpec } from "../../agent/tools/BackendToolSpec.ts";

const STEP_STATUS = ["done", "doing", "pending"] as const;
const FEWEST_STEPS = 5;

const parameters = makeRawSchema(
  {
    steps: {
      type: "array",
      minItems: FEWEST_STEPS,
      maxItems: 10,
      description: "完整步骤列表（覆盖式更新，不是增量）。",
      items: {
        ...makeSchema(
          {
            label: text("步骤名称，简短动词短语，如「搜索采购商」"),
            status: {
              type: "string",
              enum: STEP_STATUS,
              description: "done=已完成，doing=进行中（同时最多一步），pending=未开始",
            },
          },
          ["label", "status"],
        ),
        additionalProperties: false,
      },
    },
  },
  ["steps"],
);

/** The tool stores nothing: the dashboard reads the steps from the latest tool call in the conversation. */
export function createBoardProgressTool(): BackendToolSpec {
  return {
    name: "update_board_progress",
    description:
      "更新外贸作战大屏的步骤进度条。任务开始时调用一次，生成至少 5 个步骤（首个 doing、其余 pending）；每完成一步重新调用并传入完整 steps 数组覆盖旧值。步骤文案由你根据用户任务自由生成，用简短动词短语描述，保持 5~8 步。",
    parameters,
    isForParentOnly: true,
    reach: reachesNothing,
    execute: async ({ steps }) => JSON.stringify({ ok: true, steps: cleanedSteps(steps) }),
  };
}

function cleanedSteps(steps: unknown): { label: string; status: string }[] {
  if (!Array.isArray(steps)) throw new Error("steps 必须是数组");
  if (steps.length < FEWEST_STEPS) throw new Error(`steps 至少 ${FEWEST_STEPS} 步`);
  const cleaned = steps.map((step) => {
    const label = ifText(step?.label)?.trim();
    if (!label) throw new Error("每个 step 必须有非空 label");
    if (!STEP_STATUS.includes(step.status)) throw new Error(`status 必须是 ${STEP_STATUS.join("/")}`);
    return { label, status: step.status };
  });
  if (cleaned.filter(({ status }) => status === "doing").length > 1) {
    throw new Error("同时最多一个步骤为 doing");
  }
  return cleaned;
}
