import { type Command, powerShellWindow, runFirst } from "./command.ts";

export interface Question {
  title: string;
  message: string;
  detail: string;
  /** The text of the button for yes, which is the default. */
  accept: string;
  refuse: string;
}

/**
 * A form of its own, because the buttons of Windows' message box can't be named.
 *
 * It belongs to an invisible form: the process is started hidden, so that no console appears, and Windows then also
 * hides the first window that has no owner.
 */
const windowsForm = `Add-Type -AssemblyName System.Windows.Forms, System.Drawing
[Windows.Forms.Application]::EnableVisualStyles()
$form = New-Object Windows.Forms.Form -Property @{ Text = $env:BOX_TITLE; Font = [Drawing.SystemFonts]::MessageBoxFont; AutoSize = $true; AutoSizeMode = 'GrowAndShrink'; FormBorderStyle = 'FixedDialog'; MinimizeBox = $false; MaximizeBox = $false; StartPosition = 'CenterScreen'; TopMost = $true }
$width = [int](420 * $form.CreateGraphics().DpiX / 96)
$text = New-Object Windows.Forms.Label -Property @{ Text = $env:BOX_TEXT; AutoSize = $true; MaximumSize = "$width,0"; Margin = '0,0,0,16' }
$accept = New-Object Windows.Forms.Button -Property @{ Text = $env:BOX_ACCEPT; AutoSize = $true; DialogResult = 'OK' }
$refuse = New-Object Windows.Forms.Button -Property @{ Text = $env:BOX_REFUSE; AutoSize = $true; DialogResult = 'Cancel' }
$buttons = New-Object Windows.Forms.FlowLayoutPanel -Property @{ AutoSize = $true; Anchor = 'Right' }
$buttons.Controls.AddRange(@($accept, $refuse))
$rows = New-Object Windows.Forms.FlowLayoutPanel -Property @{ AutoSize = $true; FlowDirection = 'TopDown'; Padding = '16,16,16,16' }
$rows.Controls.AddRange(@($text, $buttons))
$form.Controls.Add($rows)
$form.AcceptButton = $accept
$form.CancelButton = $refuse
$owner = New-Object Windows.Forms.Form -Property @{ TopMost = $true }
if ($form.ShowDialog($owner) -ne 'OK') { exit 1 }`;

/** Programs that can ask the question, the best first. They end with code 0 only if the user agrees. */
function questionBoxCommands(platform: NodeJS.Platform, question: Question): Command[] {
  const { title, message, detail, accept, refuse } = question;
  const text = `${message}\n\n${detail}`;
  if (platform === "win32") {
    return [
      powerShellWindow(windowsForm, {
        BOX_TITLE: title,
        BOX_TEXT: text,
        BOX_ACCEPT: accept,
        BOX_REFUSE: refuse,
      }),
    ];
  }
  if (platform === "darwin") {
    const script =
      "on run argv\ndisplay dialog (item 2 of argv) with title (item 1 of argv) buttons {item 4 of argv, item 3 of argv} default button 2 cancel button 1\nend run";
    return [{ program: "osascript", args: ["-e", script, title, text, accept, refuse] }];
  }
  const labels = [`--ok-label=${accept}`, `--cancel-label=${refuse}`];
  return [
    {
      program: "zenity",
      args: ["--question", "--no-markup", "--width=420", `--title=${title}`, `--text=${text}`, ...labels],
    },
    {
      program: "kdialog",
      args: ["--title", title, "--yes-label", accept, "--no-label", refuse, "--yesno", text],
    },
  ];
}

/** Asks the user and waits for the answer. If no program can show the question, the answer is no. */
export async function askQuestion(question: Question): Promise<boolean> {
  return (await runFirst(questionBoxCommands(process.platform, question)))?.code === 0;
}
