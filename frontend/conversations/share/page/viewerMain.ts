// Draws the conversation inside the exported page. Its content enters the page only as text or through the Markdown
// renderer, so that it cannot run a script.
import { fromBase64 } from "../../../shell/base64.ts";
import type { PageData, PageLibraries, PageMessage, PageToolCall } from "./PageData.ts";

const { renderMarkdown, highlightCode } = globalThis as unknown as PageLibraries;

type Child = Node | string | false | undefined;

function element<Name extends keyof HTMLElementTagNameMap>(
  name: Name,
  className: string,
  ...children: Child[]
) {
  const made = Object.assign(document.createElement(name), { className });
  made.append(...children.filter((child): child is Node | string => Boolean(child)));
  return made;
}

function drawMarkdown(text = ""): HTMLElement {
  const block = element("div", "markdown");
  try {
    // Parse in a separate document, where the browser loads no pictures: `drawPicture` replaces them first.
    const { body } = new DOMParser().parseFromString(renderMarkdown(text), "text/html");
    for (const image of body.querySelectorAll("img")) image.replaceWith(drawPicture(image));
    block.append(...body.childNodes);
  } catch {
    block.textContent = text;
  }
  for (const link of block.querySelectorAll("a"))
    Object.assign(link, { target: "_blank", rel: "noopener noreferrer" });
  for (const code of block.querySelectorAll<HTMLElement>("pre code")) {
    try {
      highlightCode(code);
    } catch {
      // If colouring fails, the code is shown without colours.
    }
  }
  return block;
}

/**
 * Makes a block that opens and closes. `button` is the part that the keyboard reaches; a click anywhere in `area` works
 * too.
 */
function foldable(block: HTMLElement, button: HTMLElement, area = button): HTMLElement {
  button.ariaExpanded = "false";
  area.addEventListener("click", () => {
    button.ariaExpanded = String(block.classList.toggle("open"));
  });
  return block;
}

function drawThinking(thinking: string): HTMLElement {
  const label = element("button", "thinking-label", "💭 思考过程（点击展开）");
  const block = element("div", "thinking", label, element("div", "thinking-content", thinking));
  return foldable(block, label, block);
}

function drawToolCall({ name, input, result, error }: PageToolCall): HTMLElement {
  const header = element(
    "button",
    "tool-call-header",
    element("span", "tool-icon", "⚙"),
    element("span", "tool-name", name),
    element("span", "tool-chevron", "›"),
  );
  const sections = {
    参数: Object.keys(input).length > 0 && JSON.stringify(input, null, 2),
    结果: result,
    错误: error,
  };
  const body = Object.entries(sections).flatMap(([label, text]) =>
    text ? [element("div", "tool-label", label), element("pre", "", text)] : [],
  );
  return foldable(element("div", "tool-call", header, element("div", "tool-call-body", ...body)), header);
}

const enlarged = element("img", "");
const lightbox = element("div", "lightbox", enlarged);

/**
 * Draws a picture that stands in a text. If it is a file that the page does not contain, its description or path is
 * shown: the file itself is on another computer.
 */
function drawPicture(image: HTMLImageElement): Node | string {
  const source = image.getAttribute("src") ?? "";
  const picture = pictures.find((candidate) => candidate.source === source);
  if (picture) return drawImage({ ...picture, alt: image.alt });
  return /^(https?|data):/i.test(source) ? image : image.alt || source;
}

function drawImage({
  data,
  mimeType = "image/png",
  alt = "",
}: NonNullable<PageMessage["images"]>[number]): HTMLImageElement {
  const src = `data:${mimeType};base64,${data}`;
  const image = Object.assign(element("img", ""), { src, alt });
  image.addEventListener("click", () => {
    Object.assign(enlarged, { src, alt });
    lightbox.classList.add("open");
  });
  return image;
}

function drawMessage({
  role = "assistant",
  text,
  thinking,
  toolCalls = [],
  images = [],
}: PageMessage): HTMLElement {
  if (role === "system")
    return element("div", "message system", element("div", "bubble", drawMarkdown(text)));
  const bubble = element(
    "div",
    "bubble",
    thinking && drawThinking(thinking),
    toolCalls.length > 0 && element("div", "tool-calls", ...toolCalls.map(drawToolCall)),
    text && drawMarkdown(text),
    images.length > 0 &&
      element("div", "message-images", ...images.filter(({ data }) => data).map(drawImage)),
  );
  const avatar = element("div", "message-avatar", role === "user" ? "我" : "AI");
  return element("div", `message ${role}`, avatar, element("div", "message-body", bubble));
}

// Dark colours are for screens only: on paper the page is always light.
const dark = matchMedia("screen and (prefers-color-scheme: dark)");
const followTheme = () => document.documentElement.classList.toggle("dark", dark.matches);
dark.addEventListener("change", followTheme);
followTheme();

const encoded = document.getElementById("session-data")?.textContent ?? "";
const { messages = [], pictures = [] }: PageData = JSON.parse(new TextDecoder().decode(fromBase64(encoded)));
document.getElementById("message-count")?.append(String(messages.length));

const closeLightbox = () => lightbox.classList.remove("open");
lightbox.addEventListener("click", closeLightbox);
addEventListener("keydown", ({ key }) => key === "Escape" && closeLightbox());
document.body.append(lightbox);

const list = document.getElementById("messages");
for (const message of messages) list?.append(drawMessage(message));
