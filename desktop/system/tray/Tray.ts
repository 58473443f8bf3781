export interface TrayOptions {
  /** The program's name in the tray's protocol on Linux. */
  id: string;
  tooltip: string;
  /** Paths of the icon: a square PNG, and the same picture as an .ico file for Windows. */
  png: string;
  ico: string;
  /** The menu's entries. Null stands for a separator line. */
  menu: (TrayEntry | null)[];
  onClick: () => void;
  /** Called when the user logs out or shuts down the computer. Not on Linux, where the host gets a signal instead. */
  onSessionEnd: () => void;
}

export interface TrayEntry {
  label: string;
  choose: () => void;
}

/** The program's icon in the system tray. */
export interface Tray {
  /** False while the desktop shows no tray, or the icon has disappeared. */
  readonly visible: boolean;
  /** Removes the icon and resolves when it is gone. */
  close(): Promise<void>;
}
