// A message box like those of messengers, whose editor keeps its text beside the page. Built by the test that visits it.
import { registerPlainText } from "@lexical/plain-text";
import { createEditor } from "lexical";

const box = document.body.appendChild(document.createElement("div"));
box.id = "box";
box.contentEditable = "true";
const held = document.body.appendChild(document.createElement("pre"));
held.id = "held";
const editor = createEditor();
registerPlainText(editor);
editor.registerTextContentListener((text) => {
  held.textContent = text;
});
editor.setRootElement(box);
