/**
 * Holds the labels of the controls in two languages. The page's `lang` is read at each call, and
 * whatever does not start with "zh" gets English.
 */
const chinese = {
  start: "开始对话",
  microphoneOn: "打开麦克风",
  microphoneOff: "关闭麦克风",
  placeholder: "输入消息",
  send: "发送",
  noSpeech: "没有语音，请打字",
};

/**
 * The type demands the same keys as in `chinese`.
 */
const english: typeof chinese = {
  start: "Start talking",
  microphoneOn: "Turn the microphone on",
  microphoneOff: "Turn the microphone off",
  placeholder: "Type a message",
  send: "Send",
  noSpeech: "No speech: type here",
};

/** The avatar's texts in the language of the page. */
export const textsOfPage = () => (document.documentElement.lang.startsWith("zh") ? chinese : english);
