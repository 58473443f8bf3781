import { defineTexts } from "../language.ts";

export const cloudKnowledgeTexts = defineTexts(
  {
    store: {
      selectKbFirst: "请先选择一个知识库",
      uploadFailed: "上传失败，请重试",
      writeFailed: "内容没能写入知识库，请重试",
      retryFailed: "重新处理失败，请稍后再试",
      networkError: "连接不上知识库服务，请检查网络后重试",
      refused: "知识库服务没有完成这个请求",
      switchFailed: "没能切换知识库的开关",
    },
    service: {
      unsupportedFormat: "不支持 {ext} 格式，请上传 {list} 文件",
      fileTooLarge: "文件不能超过 {maxMB} MB",
      signedOut: "请先登录账号",
    },
  },
  {
    store: {
      selectKbFirst: "Choose a knowledge base first",
      uploadFailed: "The upload failed. Please try again.",
      writeFailed: "The text could not be added. Please try again.",
      retryFailed: "The document could not be processed again. Please try later.",
      networkError: "The knowledge base service cannot be reached. Check your connection and try again.",
      refused: "The knowledge base service did not do what was asked",
      switchFailed: "The knowledge base could not be switched",
    },
    service: {
      unsupportedFormat: "{ext} files are not supported. Supported are: {list}",
      fileTooLarge: "A file can have at most {maxMB} MB",
      signedOut: "Sign in first",
    },
  },
);
