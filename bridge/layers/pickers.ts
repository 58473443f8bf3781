// The popups of a web page's lists, calendars and file fields are missing from its picture. So an invisible control of
// the same kind is put at the same place in the window's page, and opens its own popup.
import type { Picker } from "../../shared/webViews.ts";
import type { StageHint } from "../../shared/windowLayers.ts";
import { desktop, element, placeAt } from "./layerRoot.ts";
import { whenReleased } from "./mouse.ts";
import { current, sendInput, stage } from "./stageParts.ts";

type Control = HTMLSelectElement | HTMLInputElement;

let control: Control | undefined;

export function openPicker({ picker, place, zoom }: Extract<StageHint, { kind: "picker" }>): void {
  removePicker();
  const { showing } = current;
  const made = createControl(picker, zoom);
  made.className = "picker";
  made.tabIndex = -1;
  placeAt(made, place);
  made.addEventListener("change", async () =>
    sendInput({ kind: "picked", value: await chosenIn(made) }, showing),
  );
  stage.append(made);
  control = made;
  whenReleased(() => {
    try {
      // Asking for the box forces a layout. Before that, the control has no place, and a calendar would open in the
      // window's corner.
      made.getBoundingClientRect();
      made.showPicker();
    } catch {
      // `showPicker` throws when the user's click is too long ago, or when the window shows another web page by now.
      made.remove();
    }
  });
}

export function removePicker(): void {
  control?.remove();
  control = undefined;
}

function createControl(picker: Picker, zoom: number): Control {
  if (picker.kind === "list") return createList(picker, zoom);
  if (picker.kind === "files") {
    return element("input", {
      type: "file",
      multiple: picker.multiple,
      webkitdirectory: picker.folder,
      accept: picker.accept,
    });
  }
  const { type, min, max, step, value } = picker;
  return element("input", { type, min, max, step, value });
}

function createList(
  { entries, selected, fontSize }: Extract<Picker, { kind: "list" }>,
  zoom: number,
): Control {
  const list = element("select");
  list.style.fontSize = `${fontSize * zoom}px`;
  let group: HTMLOptGroupElement | undefined;
  for (const { index, label, group: name, disabled } of entries) {
    if (name !== (group?.label ?? ""))
      group = name ? list.appendChild(element("optgroup", { label: name })) : undefined;
    (group ?? list).append(element("option", { value: String(index), disabled }, label));
  }
  list.value = String(selected);
  return list;
}

async function chosenIn(control: Control): Promise<string | number | string[]> {
  if (control instanceof HTMLSelectElement) return Number(control.value);
  if (!control.files) return control.value;
  const files = [...control.files];
  const [first] = files;
  if (!control.webkitdirectory || !first) return Promise.all(files.map((file) => desktop.pathOf(file)));
  // The browser names only the files in a chosen folder, so the path of the first one is cut after the folder's name.
  const within = first.webkitRelativePath.replace(/^[^/]*/, "");
  return [(await desktop.pathOf(first)).slice(0, -within.length)];
}
