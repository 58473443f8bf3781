import type { ChildProcess } from "node:child_process";
import { setTimeout as delay } from "node:timers/promises";
import { type Command, powerShell, startHelper } from "../command.ts";
import type { Tray, TrayOptions } from "./Tray.ts";

const READY = "ready";
const CLICK = "click";
const SESSION_END = "session end";

const CLOSE_LIMIT_MS = 3000;

/**
 * The command of a helper program that shows the icon until its standard input ends. It writes a line when the icon is
 * there, for each click on it, and when the user logs out. For a chosen menu entry, it writes the entry's index.
 */
export function helperTrayCommand(
  platform: NodeJS.Platform,
  { tooltip, png, ico, menu }: TrayOptions,
): Command {
  const labels = menu.map((entry) => entry?.label ?? null);
  if (platform === "darwin") {
    const options = JSON.stringify({ tooltip, image: png, labels });
    return { program: "osascript", args: ["-l", "JavaScript", "-e", macTray, options] };
  }
  return powerShell(windowsTray, { TRAY: JSON.stringify({ tooltip, image: ico, labels }) });
}

/** The tray icon on Windows and macOS. Node.js can't create one there, so a helper program does. */
export class HelperTray implements Tray {
  readonly #helper: ChildProcess;
  #visible = true;

  private constructor(helper: ChildProcess) {
    this.#helper = helper;
    helper.once("exit", () => {
      this.#visible = false;
    });
  }

  /** Resolves with undefined if the helper program can't show the icon. */
  static open(
    command: Command,
    { menu, onClick, onSessionEnd }: Pick<TrayOptions, "menu" | "onClick" | "onSessionEnd">,
  ): Promise<HelperTray | undefined> {
    return new Promise((resolve) => {
      const helper = startHelper(command, (line) => {
        if (line === READY) resolve(new HelperTray(helper));
        else if (line === CLICK) onClick();
        else if (line === SESSION_END) onSessionEnd();
        else menu[Number(line)]?.choose();
      });
      helper.once("error", () => resolve(undefined));
      helper.once("exit", () => resolve(undefined));
    });
  }

  get visible(): boolean {
    return this.#visible;
  }

  /**
   * Lets the helper remove the icon and end. If Windows killed it together with the host, the icon would stay until the
   * mouse moves over it.
   */
  async close(): Promise<void> {
    if (!this.#visible) return;
    const ended = new Promise((resolve) => this.#helper.once("exit", resolve));
    this.#helper.stdin?.end();
    await Promise.race([ended, delay(CLOSE_LIMIT_MS, undefined, { ref: false })]);
  }
}

/** The helper for Windows. It reads standard input in the background to notice when the host has ended. */
const windowsTray = `
Add-Type -AssemblyName System.Windows.Forms, System.Drawing
$options = $env:TRAY | ConvertFrom-Json
$icon = New-Object Windows.Forms.NotifyIcon
$icon.Icon = New-Object Drawing.Icon $options.image
$icon.Text = $options.tooltip
$icon.ContextMenuStrip = New-Object Windows.Forms.ContextMenuStrip
for ($place = 0; $place -lt $options.labels.Count; $place++) {
  if ($null -eq $options.labels[$place]) {
    [void]$icon.ContextMenuStrip.Items.Add((New-Object Windows.Forms.ToolStripSeparator))
    continue
  }
  $item = $icon.ContextMenuStrip.Items.Add($options.labels[$place].Replace('&', '&&'))
  $item.Tag = $place
  $item.add_Click({ [Console]::Out.WriteLine($this.Tag) })
}
$form = New-Object Windows.Forms.Form
$form.add_FormClosed({ [Console]::Out.WriteLine('${SESSION_END}') })
# Windows tells of the end of a session only those who have a window, be it never shown.
[void]$form.Handle
$icon.add_MouseClick({ if ($_.Button -eq 'Left') { [Console]::Out.WriteLine('${CLICK}') } })
$ended = [Console]::OpenStandardInput().ReadAsync((New-Object byte[] 1), 0, 1)
$timer = New-Object Windows.Forms.Timer -Property @{ Interval = 500 }
$timer.add_Tick({ if ($ended.IsCompleted) { [Windows.Forms.Application]::Exit() } })
$timer.Start()
$icon.Visible = $true
[Console]::Out.WriteLine('${READY}')
[Windows.Forms.Application]::Run()
$icon.Dispose()`;

const macTray = `function run([text]) {
  ObjC.import("Cocoa");
  const { tooltip, image, labels } = JSON.parse(text);
  const write = (line) => {
    const bytes = $(line + "\\n").dataUsingEncoding($.NSUTF8StringEncoding);
    $.NSFileHandle.fileHandleWithStandardOutput.writeData(bytes);
  };
  ObjC.registerSubclass({
    name: "TrayTarget",
    methods: {
      "choose:": { types: ["void", ["id"]], implementation: (item) => write(String(item.tag)) },
      "sessionEnds:": { types: ["void", ["id"]], implementation: () => write("${SESSION_END}") },
      "ended:": { types: ["void", ["id"]], implementation: () => $.NSApp.terminate(null) },
    },
  });
  const target = $.TrayTarget.alloc.init;
  const app = $.NSApplication.sharedApplication;
  app.setActivationPolicy($.NSApplicationActivationPolicyAccessory);
  const item = $.NSStatusBar.systemStatusBar.statusItemWithLength(-2);
  const picture = $.NSImage.alloc.initWithContentsOfFile($(image));
  picture.setSize($.NSMakeSize(18, 18));
  item.button.setImage(picture);
  item.button.setToolTip($(tooltip));
  const menu = $.NSMenu.alloc.init;
  labels.forEach((label, place) => {
    if (label === null) {
      menu.addItem($.NSMenuItem.separatorItem);
      return;
    }
    const entry = menu.addItemWithTitleActionKeyEquivalent($(label), "choose:", $(""));
    entry.setTarget(target);
    entry.setTag(place);
  });
  item.setMenu(menu);
  const input = $.NSFileHandle.fileHandleWithStandardInput;
  const name = $("NSFileHandleReadCompletionNotification");
  $.NSNotificationCenter.defaultCenter.addObserverSelectorNameObject(target, "ended:", name, input);
  input.readInBackgroundAndNotify;
  const powerOff = $("NSWorkspaceWillPowerOffNotification");
  const workspace = $.NSWorkspace.sharedWorkspace.notificationCenter;
  workspace.addObserverSelectorNameObject(target, "sessionEnds:", powerOff, $());
  write("${READY}");
  app.run;
}`;
