/** Resolves when the sound has ended, was stopped or could not be played. */
export async function playSound(sound: Blob, signal: AbortSignal): Promise<void> {
  const url = URL.createObjectURL(sound);
  const audio = new Audio(url);
  await new Promise<void>((resolve) => {
    signal.addEventListener("abort", () => resolve());
    audio.onended = () => resolve();
    audio.onerror = () => resolve();
    audio.play().catch(() => resolve());
  });
  audio.onended = null;
  audio.onerror = null;
  audio.pause();
  URL.revokeObjectURL(url);
}
