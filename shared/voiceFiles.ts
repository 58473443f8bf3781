/**
 * Where the host serves the files that the page needs to tell speech from noise. They have 17 MB, and would take over a
 * second in the way in which the window gets its other files.
 */
export const VOICE_FILES_PATH = "/voice/files";

/**
 * The model that recognises speech among noise, and the library that runs it. Both lie in the folder "vad" of the
 * pages.
 */
export const VOICE_FILES = ["silero_vad_v5.onnx", "ort-wasm-simd-threaded.wasm"] as const;
