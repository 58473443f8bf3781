export const CAPTURE_PROCESSOR = "tavo-microphone-capture";
