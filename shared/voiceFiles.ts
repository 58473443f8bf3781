/** Where the host serves what listening needs. On the way of the window's own files, 17 MB take a second and more. */
export const VOICE_FILES_PATH = "/voice/files";

/** In the folder "vad" of the pages. */
export const VOICE_FILES = ["silero_vad_v5.onnx", "ort-wasm-simd-threaded.wasm"] as const;
