/*
 * Checks that images from tool results are left out when the user supplied them or the answer
 * already draws them.
 */
import { expect, test } from "vitest";
import type { ChatUserMessage, ImageBlock } from "../../../shared/conversation.ts";
import { resultImages, withoutDrawn } from "./resultImages.ts";

const picture = (filePath: string): ImageBlock => ({
  type: "image",
  source: { type: "base64", media_type: "image/png", data: "" },
  filePath,
});

const question: ChatUserMessage = {
  id: "q",
  role: "user",
  timestamp: 0,
  content: [picture("/chats/c/attachments/chair.png"), { type: "text", text: "Like sofa.jpg?" }],
};

// The last row names chair.png under `image`. Only a string in `path` can mark a call as reading
// the user's own file, so its result is shown.
test.each([
  ["a photo that the user attached", { path: "/work/chair.png" }, []],
  ["a photo that the user named", { path: "sofa.jpg" }, []],
  ["a picture that was found", { path: "/work/table.png" }, ["/work/result.png"]],
  ["a picture that was made after his photo", { image: ["chair.png"] }, ["/work/result.png"]],
])("%s: %j shows %j", (_what, input, shown) => {
  const call = {
    id: "",
    name: "read",
    input,
    isExecuting: false,
    resultContent: [picture("/work/result.png")],
  };
  expect(resultImages([call], () => [question])).toEqual(shown);
});

test("a picture that the answer draws itself is not shown twice", () => {
  const images = ["/work/图 1.png", "C:\\work\\b.png"];
  // b.png is mentioned in prose but not in an image link, so it stays; the other is found once the
  // link is percent-decoded.
  expect(withoutDrawn(images, "b.png is ready.\n\n![Chair](images/%E5%9B%BE%201.png)")).toEqual(
    images.slice(1),
  );
});
