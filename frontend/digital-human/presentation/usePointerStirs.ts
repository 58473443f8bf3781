import { useEffect, useState } from "react";

const RESTING_MS = 3000;

/** Whether the pointer was moved a moment ago. If not, it is hidden: it may rest on the screen for a whole day. */
export function usePointerStirs(): boolean {
  const [stirs, setStirs] = useState(false);
  useEffect(() => {
    let resting: ReturnType<typeof setTimeout> | undefined;
    const onMove = () => {
      clearTimeout(resting);
      resting = setTimeout(() => setStirs(false), RESTING_MS);
      setStirs(true);
    };
    document.addEventListener("pointermove", onMove);
    return () => {
      clearTimeout(resting);
      document.removeEventListener("pointermove", onMove);
    };
  }, []);
  return stirs;
}
