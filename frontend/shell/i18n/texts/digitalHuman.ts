import { defineTexts } from "../language.ts";

export const digitalHumanTexts = defineTexts(
  {
    notConfigured: "这个产品还没有配置数字人，请退出后先填写连接信息",
    kitFailed: "数字人组件加载失败，请退出后重新进入",
    // Customers read this on the large screen, so it does not say that the speech service has refused the user's key.
    // He learns that on the page from which he opens the screen, and can enter a new key there.
    keyRefused: "现在听不到您说话，请打字",
    keyRefusedHint: "语音服务不接受原来的密钥，请重新填写。",
    notRecognized: "刚才的话没能识别，请再说一次，或者直接打字",
    demoMode: {
      label: "收听方式",
      free: "自由提问",
      limited: "手动收听",
      freeHint: "麦克风打开后，随时可以提问",
      limitedHint: "只在屏幕上的收听开关打开时听取提问，打字随时可以",
    },
    form: {
      shareCode: "Share Code",
      displayInstanceId: "Display Instance ID",
      shareCodePlaceholder: "请输入 Share Code",
      displayInstanceIdPlaceholder: "请输入 Display Instance ID",
      required: "请填写 Share Code 和 Display Instance ID",
      source: "开通了数字人服务的账户会自动带来这两项。没有开通也能用：两项随意填写即可。",
    },
    obeysEverybody: "现场的人都可以给它下任务，也能看到你的客户和邮件。只想让访客提问，请用知识库大屏。",
    servesVisitors:
      "访客可以向它提问。它会讲知识库和当前文件夹里的内容，包括价格；你的邮件、客户和任务，访客接触不到。",
    fullscreenRefused: "无法进入全屏",
    fullscreenRefusedHint: "请再次点击「进入全屏」",
  },
  {
    notConfigured: "This product has no digital human yet. Exit and fill in the connection first.",
    kitFailed: "The digital human could not be loaded. Exit and enter again.",
    keyRefused: "I can't hear you just now. Please type instead.",
    keyRefusedHint: "The speech service refuses the present key. Please enter it again.",
    notRecognized: "That could not be recognized. Say it again, or type it.",
    demoMode: {
      label: "Listening",
      free: "Free questions",
      limited: "By switch",
      freeHint: "Once the microphone is on, questions can be asked at any time",
      limitedHint: "Spoken questions are only taken while the listening switch on the screen is on",
    },
    form: {
      shareCode: "Share Code",
      displayInstanceId: "Display Instance ID",
      shareCodePlaceholder: "Enter the Share Code",
      displayInstanceIdPlaceholder: "Enter the Display Instance ID",
      required: "Fill in the Share Code and the Display Instance ID",
      source:
        "An account with the digital human service brings both codes. It works without one too: enter anything in both.",
    },
    obeysEverybody:
      "Everybody in the room can give it tasks, and see your customers and email. For visitors who only ask, choose the Knowledge Base Display.",
    servesVisitors:
      "Visitors can ask it. It tells what is in your knowledge base and the current folder, prices too. Your email, customers and tasks are out of their reach.",
    fullscreenRefused: "Cannot enter fullscreen",
    fullscreenRefusedHint: "Click “Enter full screen” again",
  },
);
