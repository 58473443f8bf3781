import type { ChildProcess } from "node:child_process";
import { type Command, powerShell, startHelper } from "../command.ts";
import type { Tray, TrayOptions } from "./Tray.ts";

const READY = "ready";
const CLICK = "click";

/**
 * A program that shows the icon until its standard input ends. It writes a line when the icon stands, at
 * each click on it, and the place of each menu entry that the user chooses.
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

/** The tray icon of systems that only a program of their own can reach. */
export class HelperTray implements Tray {
  readonly #helper: ChildProcess;
  #visible = true;

  private constructor(helper: ChildProcess) {
    this.#helper = helper;
    helper.once("exit", () => {
      this.#visible = false;
    });
  }

  /** Nothing when the program can't show the icon. */
  static open(
    command: Command,
    { menu, onClick }: Pick<TrayOptions, "menu" | "onClick">,
  ): Promise<HelperTray | undefined> {
    return new Promise((resolve) => {
      const helper = startHelper(command, (line) => {
        if (line === READY) resolve(new HelperTray(helper));
        else if (line === CLICK) onClick();
        else menu[Number(line)]?.choose();
      });
      helper.once("error", () => resolve(undefined));
      helper.once("exit", () => resolve(undefined));
    });
  }

  get visible(): boolean {
    return this.#visible;
  }

  close(): void {
    this.#helper.stdin?.end();
  }
}

/** Reading standard input on another thread tells when we are gone. */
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
  write("${READY}");
  app.run;
}`;
