/*
 * Walks through every place of a newly started host and expects no screen faults, no Chinese
 * characters and no request that leaves the computer, then connects a local model server and has
 * one question answered.
 */
import { expect, test } from "vitest";
import { answeredBy, connectModel } from "../support/connectModel.ts";
import { ModelServer } from "../support/modelServer/ModelServer.ts";
import { TestHost } from "../support/TestHost.ts";
import { screenFaults } from "./screenFaults.ts";
import { places } from "./screens.ts";
import { Visitor } from "./Visitor.ts";

test("without a network, a service or an account every screen opens and can be worked, and a model answers", async () => {
  const model = await ModelServer.start();
  const host = await TestHost.start({ window: "headless", env: answeredBy(model) });
  const page = await host.page();
  const outside: string[] = [];
  page.on("request", (request) => {
    const { hostname, protocol } = new URL(request.url());
    const isLocal = hostname === "127.0.0.1" || hostname.endsWith(".localhost");
    // Addresses such as data: and blob: have an empty host name and would count as outside without
    // the check of the protocol.
    if (protocol.startsWith("http") && !isLocal) outside.push(request.url());
  });

  const visitor = new Visitor(page);
  for (const [name, screen] of Object.entries(places)) {
    await visitor.open(screen);
    expect(await screenFaults(visitor), name).toEqual([]);
    expect(await page.locator("body").innerText(), name).not.toMatch(/\p{Script=Han}/u);
    await visitor.leave();
  }
  // Checked here, the list covers the walk through the places and not the model's connection or
  // the chat below.
  expect(outside).toEqual([]);

  // The settings open where they were left.
  await visitor.open(places["settings models"]);
  await visitor.leave();
  await connectModel(page);
  await visitor.open(places.welcome);
  // The reply is handed over before Enter sends the question.
  model.play(["On this computer."]);
  await page.locator(".composer-editor").fill("Where are you?");
  await page.locator(".composer-editor").press("Enter");
  await page.getByText("On this computer.").waitFor();
  await host.dispose();
  await model.stop();
});
