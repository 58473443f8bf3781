export interface TrayOptions {
  /** Names the program among those with an icon. */
  id: string;
  tooltip: string;
  /** Files with the same square picture: a PNG, and an icon file for Windows. */
  png: string;
  ico: string;
  /** Null draws a line between two entries. */
  menu: (TrayEntry | null)[];
  onClick: () => void;
  /** The user logs out, or shuts the computer down. Linux tells that by a signal. */
  onSessionEnd: () => void;
}

export interface TrayEntry {
  label: string;
  choose: () => void;
}

/** An icon among those of the running programs. */
export interface Tray {
  /** False while the system has no place for such icons. */
  readonly visible: boolean;
  /** Resolves when the icon is gone. */
  close(): Promise<void>;
}
