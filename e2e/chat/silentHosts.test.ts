import { createServer } from "node:net";
import { expect, onTestFinished, test } from "vitest";
import { allRest, openChatWindow, sendMessage } from "../support/chatWindow.ts";
import { answeredBy, connectModel } from "../support/connectModel.ts";
import { ModelServer } from "../support/modelServer/ModelServer.ts";
import { TestHost, until } from "../support/TestHost.ts";

test("a message is answered while the pictures of ten articles wait for a silent server", async () => {
  let waiting = 0;
  let givenUp = 0;
  const silent = createServer((socket) => {
    waiting++;
    socket.on("close", () => givenUp++).resume();
  });
  await new Promise<void>((resolve) => silent.listen(0, "127.0.0.1", resolve));
  const { port } = silent.address() as { port: number };
  const model = await ModelServer.start();
  const { TAVOAGENT_VENDOR_HOSTS: vendors } = answeredBy(model);
  const env = { TAVOAGENT_VENDOR_HOSTS: `${vendors} mmbiz.qpic.cn=http://127.0.0.1:${port}` };
  const host = await TestHost.start({ window: "headless", env });
  onTestFinished(async () => {
    await host.dispose();
    await model.stop();
    silent.close();
  });
  const page = await host.page();
  await connectModel(page);

  const pictures = Array.from({ length: 10 }, (_, number) => `![](https://mmbiz.qpic.cn/${number}.png)`);
  model.play([`Ten pictures\n\n${pictures.join("\n\n")}`], ["Answered meanwhile"]);
  await sendMessage(page, "Show the articles");
  await until(() => waiting >= 6);
  await allRest(page);
  await sendMessage(page, "Go on");
  await page.getByText("Answered meanwhile").waitFor();
  // The page gives up on the first pictures after 30 s.
  expect(givenUp).toBe(0);
});

test("a message that is still on its way can be read, and is in the composer after a quit", async () => {
  const opened = await openChatWindow();
  const { model } = opened;
  let { host, page } = opened;
  onTestFinished(async () => {
    await host.dispose();
    await model.stop();
  });
  // The folder for the conversation's work is never made.
  await page.route(/\/fs\/mkdir$/, (route) => {
    if (!route.request().postData()?.includes("/.tavo/workspace")) return route.continue();
  });
  await sendMessage(page, "Find importers of lamps");
  await page.locator(".user-bubble").getByText("Find importers of lamps").waitFor();
  // `quit` would first let go of the page, and with it of what is held up.
  process.kill(host.pid, "SIGTERM");
  await host.ended;

  host = await TestHost.start({ window: "headless", home: host.home, env: answeredBy(model) });
  page = await host.page();
  await page.getByRole("navigation").getByRole("listitem").getByText("New chat").click();
  await page.locator("main .composer-editor").getByText("Find importers of lamps").waitFor();
});
