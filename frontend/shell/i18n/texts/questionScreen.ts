import { defineTexts } from "../language.ts";

export const questionScreenTexts = defineTexts(
  {
    noKnowledge: "没有启用的云知识库：回答只凭模型自己的知识，可能有误",
    listening: "正在接受提问",
    notListening: "点击后开始提问",
    broadcast: {
      fallbackConfirms: ["好的，我来查一下。", "收到，我在知识库里找找。", "好问题，我马上查。"],
      waitingHint: "资料比较多，我还在整理，请稍等。",
      interruptFeedbacks: ["好的，请问下一个问题。", "已经停下，您还想了解什么？"],
    },
  },
  {
    noKnowledge:
      "No cloud knowledge base is switched on: answers come from the model's own knowledge and may be wrong",
    listening: "Taking questions",
    notListening: "Press to ask a question",
    broadcast: {
      fallbackConfirms: [
        "Let me look that up.",
        "Okay, I will check the knowledge base.",
        "Good question, one moment.",
      ],
      waitingHint: "There is a lot of material. I am still putting the answer together.",
      interruptFeedbacks: ["Okay, what is your next question?", "Stopped. What else would you like to know?"],
    },
  },
);
