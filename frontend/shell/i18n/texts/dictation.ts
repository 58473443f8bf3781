import { defineTexts } from "../language.ts";

export const dictationTexts = defineTexts(
  {
    input: "语音输入",
    recording: "正在录音",
    recognizing: "正在识别…",
    cancelRecording: "取消录音",
    finishRecording: "完成录音",
    inputFailedTitle: "无法开始录音",
    micUnavailable: "麦克风暂时不可用",
    recognizeFailedTitle: "语音没有识别成功",
    recognizeFailed: "请再说一次",
    notRecognized: "尚未识别",
    discardRecording: "丢弃录音",
  },
  {
    input: "Dictate",
    recording: "Recording",
    recognizing: "Transcribing…",
    cancelRecording: "Cancel recording",
    finishRecording: "Finish recording",
    inputFailedTitle: "Recording could not start",
    micUnavailable: "The microphone is not available",
    recognizeFailedTitle: "Your speech was not recognised",
    recognizeFailed: "Please say it again",
    notRecognized: "Not recognised yet",
    discardRecording: "Discard recording",
  },
);
