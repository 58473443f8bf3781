import { nameSet, programAmong, programName, startedPipelines } from "../../../shared/commandLine.ts";

const DISK_WIPERS = nameSet(
  "mke2fs wipefs blkdiscard diskpart format-volume clear-disk initialize-disk remove-partition " +
    "mkfs mkfs.ext2 mkfs.ext3 mkfs.ext4 mkfs.xfs mkfs.btrfs mkfs.f2fs mkfs.fat mkfs.vfat mkfs.exfat mkfs.ntfs",
);
const DISK = /^\/dev\/(sd|hd|vd|xvd|nvme|mmcblk|r?disk|mapper\/)/;

/** Whether a command wipes a disk, or deletes the system's backup copies from which files could be restored. */
export function isDestructiveCommand(commandLine: string): boolean {
  return startedPipelines(commandLine).some(({ commands }) => commands.some(isDestructive));
}

function isDestructive(words: string[]): boolean {
  return words.some((word, index) => {
    const program = programName(word);
    const next = words[index + 1] ?? "";
    const [, output] = /^(?:of=|\d?>+)(.*)$/s.exec(word) ?? [];
    return (
      programAmong(DISK_WIPERS, word) !== undefined ||
      (program === "format" && /^[a-z]:/i.test(next)) ||
      (program === "vssadmin" && /^delete$/i.test(next)) ||
      (output !== undefined && DISK.test(output || next))
    );
  });
}
