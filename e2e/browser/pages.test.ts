/*
 * Has an agent act on small pages served by a test site and checks the text that the model gets
 * back, as well as what the pages report to the site. One site, model server, host and agent serve
 * the whole run, so what the agent has read or filled in earlier carries over from call to call. A
 * test usually opens its page with openPage, which also empties the site's record, then acts
 * singly through told or with several actions in one agent.call. That difference matters: several
 * tests depend on which actions share a call.
 */
import { afterAll, afterEach, beforeAll, expect, test, vi } from "vitest";
import { ChatClient } from "../support/ChatClient.ts";
import { type BrowserAction, BrowserAgent } from "./support/BrowserAgent.ts";
import { startScene } from "./support/startScene.ts";

// Two browsers start and end here.
vi.setConfig({ testTimeout: 120_000 });

/**
 * Awaited while the module loads, so the site and the host exist before the first test or hook
 * runs.
 */
const { site, model, host, stopStandIns } = await startScene([], { TAVOAGENT_AGENT_BROWSER: "" });
let agent: BrowserAgent;
beforeAll(async () => {
  agent = await BrowserAgent.start(new ChatClient(host, model), model);
});
// Nothing here empties this list, so after a first refusal the later tests fail too; look at the
// earliest failure.
afterEach(() => expect(model.refusals).toEqual([]));
// The agent finishes while its host still runs, and the host goes before the servers that it uses.
afterAll(async () => {
  await agent.finish();
  await host.dispose();
  await stopStandIns();
});

async function openPage(path: string, html: string): Promise<void> {
  const { success } = await agent.act({ action: "open", url: site.page(path, html) });
  expect(success).toBe(true);
  // Emptied in place, since the site keeps writing to this same array. It happens after the
  // opening, so reports of the previous page are dropped, and so is anything the new page said
  // while loading.
  site.said.length = 0;
}

/** What the model reads of it, whatever the form. */
async function told(action: BrowserAction): Promise<string> {
  const { data, error } = await agent.act(action);
  // An error takes precedence over data. In data turned to JSON only the escaped quotes are
  // undone, so patterns can use plain quotes, while a line break inside a value is still a
  // backslash and an n.
  return error ?? (typeof data === "string" ? data : JSON.stringify(data).replaceAll('\\"', '"'));
}

/** In the page's own words. */
const state = (script: string) => told({ action: "eval", script });

test("the element that bears the name is meant, not the first that contains it", async () => {
  // The press removes its own row, which is what the result later has to tell as gone.
  const row = (quote: string) =>
    `<tr><td>${quote}<td><button onclick="say('deleted ${quote}'); this.closest('tr').remove()">Delete</button>`;
  await openPage(
    "/quotes",
    `<button onclick="say('all')">Delete all</button> <button onclick="say('draft')">Delete</button>
     <label>E-mail address <input id="mail"></label> <label>Address * <input id="street"></label>
     <label>Land <select id="land"><option>Norway<option>Viet Nam</select></label>
     <button role="combobox" aria-label="Currency">Please choose</button>
     <table><tr><td>Remarks<td><input id="remarks"></table> <input type="submit" value="Save as">
     <h2>Quotes</h2><table id="quotes"></table>`,
  );
  // Without a value the action is still sent, which the bare "Address" below uses to get the
  // complaint.
  const field = (label: string, value?: string, subaction = "fill") =>
    told({ action: "getbylabel", label, subaction, value });
  const button = (name: string) => told({ action: "getbyrole", role: "button", name, subaction: "click" });

  // "Delete all" stands first and contains the word, but the button named exactly "Delete" has to
  // be taken.
  expect(await button("Delete")).toMatch(/"Delete" \[ref=/);
  // "E-mail address" comes first and contains the word. "Address *" wins all the same, so neither
  // capitals nor the star of a required field may count.
  expect(await field("address", "Havnegata 5")).toMatch(/"Address \*" \[ref=e\d+\] value="Havnegata 5"/);
  expect(await field("Land", "viet nam")).toMatch(/"Land".* value="Viet Nam"/);
  // The name comes from aria-label, although the button shows "Please choose".
  expect(await field("Currency", undefined, "click")).toMatch(/combobox "Currency"/);
  // This field has no label of its own; the table cell before it names it.
  expect(await field("Remarks", "Gate 3")).toMatch(/"Remarks".* value="Gate 3"/);
  // The answer says that the action needs a value.
  expect(await field("Address")).toBe("该动作需要 value");
  // Nothing is called just "E-mail", so here a part of the name is enough.
  expect(await field("E-mail", "a@b.no")).toMatch(/"E-mail address"/);
  expect(await button("save")).toMatch(/"Save as"/);
  // The answer says that there is no such element and goes on with the buttons there are, so the
  // model can choose again.
  expect(await button("Send")).toMatch(/没有这个元素，只有：\n- button "Delete all" \[ref=/);
  // The bare names are the ids of the elements, which a browser offers as global variables.
  expect(await state("[mail, street, land, remarks].map(({ value }) => value).join('|')")).toBe(
    "a@b.no|Havnegata 5|Viet Nam|Gate 3",
  );

  await state(`quotes.innerHTML = ${JSON.stringify(["Q-1", "Q-2"].map(row).join(""))}`);
  const several = await told({ action: "getbytext", text: "Delete", subaction: "click" });
  // Three elements fit: the draft's button and one in each of the two new rows. "Delete all" is
  // not counted, and nothing is pressed while the choice is open.
  expect(several).toMatch(/有 3 个元素符合/);
  // The row's text after the reference tells equal buttons apart; the one in "Q-2" is taken.
  const [, second] = /\[ref=(e\d+)\] in "Q-2"/.exec(several) ?? [];
  expect(await told({ action: "click", ref: second })).toMatch(/"gone":\["Q-2/);
  // Reports reach the site a little later, hence the polling. "draft" is from the first press of
  // this test, and the press on "Delete" that fitted three has added nothing.
  await expect.poll(() => site.said).toEqual(["draft", "deleted Q-2"]);
});

test("a reference never comes to mean another element", async () => {
  const form = `<form><button type="button" onclick="say('cheap')">Cheap</button></form>`;
  await openPage("/first", form);
  const [, cheap] = /\[ref=(e\d+)\]/.exec(await told({ action: "snapshot" })) ?? [];
  // The new button pushes "Cheap" to second place. A reference that merely counted positions would
  // now mean "Dear".
  await state(
    "document.forms[0].prepend(Object.assign(document.createElement('button'), { textContent: 'Dear' }))",
  );
  // A string given to toMatch is looked for literally, so its brackets need no escaping.
  expect(await told({ action: "snapshot" })).toMatch(`"Cheap" [ref=${cheap}]`);
  // A clone copies attributes too, the one that holds the reference included. With two elements
  // bearing it, the click has to find none rather than guess.
  await state("document.body.append(document.forms[0].cloneNode(true))");
  expect(await told({ action: "click", ref: cheap })).toMatch("找不到元素");
  await openPage("/second", form.replace("Cheap", "Dear"));
  // This snapshot gives out references on the new page; the old one must not fit the button that
  // now stands in the same place.
  await told({ action: "snapshot" });
  expect(await told({ action: "click", ref: cheap })).toMatch("找不到元素");
  expect(site.said).toEqual([]);
});

test("a snapshot has all that the user can press, whatever it is made of", async () => {
  // Controls come here in forms that a search for visible buttons and fields would miss: a
  // checkbox hidden behind its label, elements with just a handler or a pointer cursor, a drawing,
  // entries of a list laid over the page, and components with a shadow root.
  await openPage(
    "/whole",
    `<h1>Tenders</h1><p><input placeholder="Buyer">
     <label><input type="checkbox" name="c1" style="display: none"> Listing for € 49 a month</label>
     <table><tr><td><input type="radio" name="r"><td>Supplier</table>
     <div onclick="say('card')">Card</div> <div style="cursor: pointer"><b>Open</b> quote</div>
     <svg onclick="say('drawing')" style="cursor: pointer" width="20" height="20"><rect width="20" height="20"/></svg>
     <table><tr><th>Article<th>Pieces<tr><td>M5<td><input><tr><td>M6<td><input placeholder="Please enter"></table>
     <table><tr><td>Invoice<td><a href="/green">Fetch</a><tr><td>Prices<td><button>Fetch</button></table>
     <ul style="position: absolute"><li>Hamburg<li>Hai Phong</ul>
     <booking-app></booking-app> <sealed-app style="display: block; height: 200px"></sealed-app>
     <script>
       const define = (name, mode, html) => customElements.define(name, class extends HTMLElement {
         connectedCallback() { this.attachShadow({ mode }).innerHTML = html }
       });
       define("book-button", "open", "<button><slot></slot></button>");
       define("booking-app", "open", "<style>p {}</style><p>12 free</p><label>Port <input></label><book-button>Book</book-button>");
       define("sealed-app", "closed", "<button>Pay</button>");
     </script>`,
  );
  const snapshot = await told({ action: "snapshot" });
  for (const element of [
    'checkbox "Listing for € 49 a month"',
    'radio "Supplier"',
    'textbox "Buyer"',
    'div "Card"',
    'div "Open quote"',
    'li "Hai Phong"',
    "svg",
    'textbox "Port"',
    'button "Book"',
  ]) {
    expect(snapshot).toContain(`- ${element} [ref=`);
  }
  // The column heading names both fields, even the one with a placeholder, and the first cell of
  // the row tells them apart. As a dot does not match a line break, the two must stand on
  // neighbouring lines.
  expect(snapshot).toMatch(/"Pieces" \[ref=e\d+\] in "M5"\n.*"Pieces" \[ref=e\d+\] in "M6"/);
  expect(snapshot).toMatch(/link "Fetch" .* in "Invoice"\n.*button "Fetch" .* in "Prices"/);
  // A closed shadow root cannot be looked into from the page. The component itself is therefore
  // listed, under a line that speaks of closed components, and its "Pay" button is not expected.
  expect(snapshot).toMatch(/封闭的组件.*\n- sealed-app/);
  await told({ action: "click", selector: "svg" });
  await expect.poll(() => site.said).toEqual(["drawing"]);
  // The text inside the open components is read as well, with "Book" coming through the slot of
  // the inner one.
  expect(await told({ action: "read" })).toMatch(/12 free\nPort\s+Book/);
  expect(await told({ action: "wait_for_text", text: "12 free", timeout: 1000 })).toMatch("12 free");
  expect(await told({ action: "getbylabel", label: "Port", subaction: "fill", value: "Oslo" })).toMatch(
    "Oslo",
  );
});

test("a file goes into the field behind the button that asks for it", async () => {
  // The test uploads its own source file, so the name reported below changes if this file is
  // renamed.
  const file = import.meta.filename;
  const field = (id: string) =>
    `<input id="${id}" type="file" hidden onchange="say('${id} ' + files[0].name)">`;
  // The field is hidden and the selector names the button, so the upload has to find the field
  // that the button opens.
  await openPage("/papers", `<button onclick="papers.click()">Upload</button>${field("papers")}`);
  await told({ action: "upload", selector: "button", files: file });
  await expect.poll(() => site.said).toEqual(["papers pages.test.ts"]);
  // With a second file field on the page the button no longer settles the matter. The answer lists
  // those that accept files, and the pattern wants two lines of them.
  await state(`document.body.insertAdjacentHTML("beforeend", ${JSON.stringify(field("photo"))})`);
  expect(await told({ action: "upload", selector: "button", files: file })).toMatch(
    /接受文件的有：(\n- .*type="file".*){2}/,
  );
});

test("a long list is cut short and can be continued, and what stands below it is there", async () => {
  const rows = Array.from({ length: 700 }, (_, index) => `<p><button>Row ${index}</button></p>`).join("");
  await openPage("/long", `${rows}<p><button>Send order</button></p>`);
  // Elements given a reference carry this attribute, so counting it shows how many have been
  // listed so far.
  const listed = () => state("document.querySelectorAll('[data-tavo-agent-ref]').length");
  // There are 701 buttons: 700 rows and "Send order". The first snapshot marks 500 of them and
  // leaves out 701 - 500 = 201, yet the last button of the page is in its text.
  const snapshot = await told({ action: "snapshot" });
  expect(snapshot).toContain('"Send order"');
  expect(await listed()).toBe("500");
  // The note on the elements left out names the reference to continue after. Passing it on marks
  // the remaining 201, which makes 701.
  const [, leftOut, after] = /省略 (\d+) 个元素.*after: "(@e\d+)"/.exec(snapshot) ?? [];
  expect(leftOut).toBe("201");
  await told({ action: "snapshot", after });
  expect(await listed()).toBe("701");
});

test("an action tells what has come of it: an error, suggestions, a question, nothing yet, another page", async () => {
  // The site's answer is held until the test resolves this, so "Quote" is unanswered for as long
  // as the test needs, without relying on a delay.
  const quoted = Promise.withResolvers<void>();
  site.serve("/slow", (response) => void quoted.promise.then(() => response.end()));
  site.page("/thanks", "<title>Thanks</title><nav>Home</nav>Order 4711 received");
  await openPage(
    "/order",
    `<nav>Home</nav><form action="/thanks"><label>VAT <input required></label><button>Send</button></form>
     <p id="error"></p><input placeholder="Port" oninput="setTimeout(() => error.textContent = 'Haifa', 200)">
     <button onclick="setTimeout(() => confirm('Pay € 90?') && say('paid'), 200)">Pay</button>
     <button onclick="fetch('/slow', { method: 'POST' })">Quote</button>`,
  );
  const press = (text: string) => told({ action: "getbytext", text, subaction: "click" });
  // The required field is empty, so the browser refuses to send the form. The wording of the
  // message is the browser's own, hence the open pattern.
  expect(await press("Send")).toMatch(/"appeared":\["VAT: .+"\]/);
  // "Haifa" is written 200 ms after the input, so the action must not report at once.
  expect(
    await told({ action: "getbyplaceholder", placeholder: "Port", subaction: "fill", value: "Ha" }),
  ).toMatch('"appeared":["Haifa"]');
  // The whole result is compared, because the dialogs stand beside the data that told would
  // return. The question is answered with "cancel", so confirm gives false and "paid" is not said.
  expect(await agent.act({ action: "getbytext", text: "Pay", subaction: "click" })).toMatchObject({
    dialogs: [{ message: "Pay € 90?", answer: "取消" }],
  });
  // The answer says that the site has not replied yet.
  expect(await press("Quote")).toMatch("网站还没有答复");
  // Lets the held request end before the form is sent.
  quoted.resolve();
  await told({ action: "getbylabel", label: "VAT", subaction: "fill", value: "DE1" });
  // The field has no name, so the form adds an empty query and the address ends in "?". "Home"
  // stands on both pages and is therefore not told as new.
  expect(await press("Send")).toMatch(
    /"url":"[^"]+\/thanks\?","title":"Thanks","appeared":\["Order 4711 received"\]/,
  );
});

test("what a page shows only later is told too, whatever it waits for", async () => {
  site.serve("/ports", (response) => void setTimeout(() => response.end("Haifa"), 200));
  // The first field waits for the site, the second for an animation frame and a timer with no
  // request at all.
  await openPage(
    "/late",
    `<input id="asks" oninput="fetch('/ports').then((answer) => answer.text()).then((port) => { offer.textContent = port })">
     <input id="draws" oninput="requestAnimationFrame(() => setTimeout(() => { offer.textContent = 'Hamburg' }, 200))">
     <p id="offer"></p>`,
  );
  const fill = (selector: string) => told({ action: "fill", selector, text: "Ha" });
  expect(await fill("#asks")).toMatch('"appeared":["Haifa"]');
  expect(await fill("#draws")).toMatch('"appeared":["Hamburg"]');
  // The fill has just told "Hamburg", so the snapshot does not repeat it, while the text that the
  // script sets next does show up.
  expect(await told({ action: "snapshot" })).not.toMatch("Hamburg");
  await state("offer.textContent = 'Offer sent'");
  expect(await told({ action: "snapshot" })).toMatch("Offer sent");
  // The request starts 200 ms after the script has run and takes another 200 ms, so a read right
  // after the opening has to wait about 400 ms for "Haifa".
  const url = site.page(
    "/list",
    `<p id="list"></p><script>setTimeout(() => fetch('/ports').then((answer) => answer.text())
      .then((port) => { list.textContent = port }), 200)</script>`,
  );
  expect(await agent.call({ actions: [{ action: "open", url }, { action: "read" }] })).toMatch("Haifa");
});

test("after an action nothing is done or read before the site has answered it", async () => {
  const received: string[] = [];
  site.serve("/send", (response) => {
    // The message counts as received only when the answer goes out, 1.5 seconds after the request.
    // An action that does not wait would thus see neither.
    setTimeout(() => {
      received.push("Hello");
      response.end("Refused: no price");
    }, 1500);
  });
  // The list is joined when the page is asked for, so it shows what had been received by then.
  const chat = site.serve("/chat", (response) => void response.end(received.join()));
  await openPage(
    "/inquiry",
    `<button onclick="setTimeout(() => { said.textContent = 'Anke, 250 lamps' }, 300)">Unread</button><p id="said"></p>
     <button onclick="if (draft.value) fetch('/send', { method: 'POST' }).then((answer) => answer.text())
       .then((text) => { draft.value = ''; said.textContent = text })">Send</button><input id="draft" value="Hello">`,
  );
  const press = (text: string) => ({ action: "getbytext", text, subaction: "click" });
  const read = { action: "read" };
  expect(await agent.call({ actions: [press("Unread"), read] })).toMatch(/"read".*Anke, 250 lamps/s);
  const idle = { action: "wait_for_load", state: "networkidle" };
  expect(await agent.call({ actions: [press("Send"), idle, read] })).toMatch("Refused: no price");
  await told({ action: "fill", selector: "#draft", value: "Hello" });
  // The first "Hello" is from the call before. Here the first press sends the second one, and its
  // answer empties the draft, so the second press sends nothing. Without waiting, the second press
  // would send a third, or the chat would open too early and show one.
  const again = [press("Send"), press("Send"), { action: "open", url: chat }, read];
  expect(await agent.call({ actions: again })).toMatch('"Hello,Hello"');

  await openPage(
    "/offer",
    `<input type="file" onchange="fetch('/send', { method: 'POST' }).then(() => { prices.textContent = 'With prices' })">
     <p id="prices">Without prices</p><button onclick="say(prices.textContent)">Next</button>
     <button onclick="error.textContent = ''; fetch('/send', { method: 'POST' })
       .then(() => { error.textContent = 'No MOQ' })">Submit</button><p id="error"></p>`,
  );
  const upload = { action: "upload", selector: "input", files: import.meta.filename };
  // The upload's request takes 1.5 seconds. "Next" reports the text it finds, so "With prices"
  // proves that the press came after the answer.
  expect(await agent.call({ actions: [upload, press("Next")] })).toMatch(/"appeared": \[\s*"With prices"/);
  await expect.poll(() => site.said).toEqual(["With prices"]);
  // The page clears the message before it sends, so the same words have come anew the second time
  // and are told as appeared again.
  for (const _ of ["first", "again"]) expect(await told(press("Submit"))).toMatch('"appeared":["No MOQ"]');

  await openPage(
    "/sign",
    `<button onclick="error.textContent = 'Not signed'">Send</button><p id="error"></p>
     <textarea>Offer</textarea>`,
  );
  expect(await told(press("Send"))).toMatch('"appeared":["Not signed"]');
  // Here the page writes the same words over themselves. Nothing new is to be seen, so the message
  // is told as still shown instead of being passed over.
  expect(await told(press("Send"))).toMatch('"stillShown":["Not signed"]');
  // The new handler waits 1.2 seconds and sends no request, so the wait cannot rest on network
  // traffic alone.
  await state(
    "document.querySelector('button').onclick = () => setTimeout(() => { error.textContent = 'Sent' }, 1200)",
  );
  expect(await told(press("Send"))).toMatch('"appeared":["Sent"]');
  expect(await told({ action: "press", key: "Enter", selector: "textarea" })).toMatch(
    /"element":"textbox .*Offer/,
  );
});

test("a page that fetches something before it sends an offer is not left meanwhile", async () => {
  // The token takes 700 ms, and only then does the page send the offer itself.
  site.serve("/token", (response) => void setTimeout(() => response.end(), 700));
  site.serve("/publish", (response) => void response.end());
  await openPage(
    "/publishing",
    `<button onclick="said.textContent = 'Submitting…'; fetch('/token').then((answer) => answer.text())
       .then(() => fetch('/publish', { method: 'POST' }))">Submit</button><p id="said"></p>`,
  );
  const url = site.page("/next", "Next inquiry");
  // Both actions share a call. Opening the next page at "Submitting…" or as soon as the token has
  // come would cut off the second request, and the count below would be 0.
  await agent.call({
    actions: [
      { action: "click", selector: "button" },
      { action: "open", url },
    ],
  });
  expect(site.timesAsked("/publish")).toBe(1);
});

test("that an offer has been received is told first, also where the form for the next one has come back with it", async () => {
  const buyers = Array.from({ length: 12 }, (_, index) => `<p>Buyer ${index}</p>`).join("");
  // The first press hides the buyers and clears the receipt; the second brings back all twelve and
  // writes the receipt below them. In the result the receipt has to come first nevertheless,
  // before "Buyer 0".
  await openPage(
    "/steps",
    `<div id="step">${buyers}</div><p id="receipt"></p>
     <button onclick="step.hidden = !step.hidden; receipt.textContent = step.hidden ? '' : 'Offer 901 received'">On</button>`,
  );
  const press = { action: "click", selector: "button" };
  await told(press);
  expect(await told(press)).toMatch('"appeared":["Offer 901 received","Buyer 0"');
});

test("a press in one row tells which entries the page has put back in others", async () => {
  // Rows are drawn from what has been saved, or 1.80 where nothing has. Saving 6204 redraws the
  // list and saving 6205 reloads the page, so what was typed in the other row is lost in two
  // different ways.
  await openPage(
    "/prices",
    `<div id="list"></div><button id="all" onclick="draw()">Order all</button><script>
       const draw = () => {
         list.innerHTML = ["6204", "6205"].map((article) => "<p>" + article + " <input aria-label=Price value=" +
           (sessionStorage[article] ?? "1.80") + "> <button>Save</button>").join("");
       };
       list.onclick = ({ target }) => {
         if (target.localName !== "button") return;
         const row = target.closest("p");
         const article = row.textContent.slice(0, 4);
         sessionStorage[article] = Number(row.querySelector("input").value).toFixed(2);
         article === "6204" ? draw() : location.reload();
       };
       draw();
     </script>`,
  );
  const enter = (selector: string, value: string) => told({ action: "fill", selector, value });
  const save = (row: number) => told({ action: "click", selector: `p:nth-child(${row}) button` });

  await enter("p:nth-child(1) input", "2.1");
  await enter("p:nth-child(2) input", "2.3");
  // 6204 is stored as 2.10, and the redrawing puts 6205 back from 2.3 to 1.80. The message advises
  // filling in and saving row by row, then gives the present value and the one that was filled in.
  expect(await save(1)).toMatch(/逐行填写并保存：\\nPrice 6205：1.80（填的是 2.3）"}$/);
  await enter("p:nth-child(1) input", "2.2");
  await enter("p:nth-child(2) input", "2.3");
  // After the reload 6204 is back at 2.10, its value from the first save, instead of the 2.2 just
  // typed.
  expect(await save(2)).toMatch(/逐行填写并保存：\\nPrice 6204：2.10（填的是 2.2）"}$/);
  await enter("p:nth-child(1) input", "2.2");
  await enter("p:nth-child(2) input", "2.4");
  // This button redraws the list too and both entries are lost, but it belongs to no single row,
  // so the advice to go row by row would not fit.
  expect(await told({ action: "click", selector: "#all" })).not.toMatch("undone");
});

test("a press that sends its own row alone tells which others wait, unless their turn is the next", async () => {
  site.serve("/save", (response) => void response.end());
  const row = (article: string) =>
    `<p>${article} <input aria-label="Price" value="1.80"> <button>More</button> <button id="save${article}">Save</button>`;
  // A click sends a request if its target has an id. "More" has none and so saves nothing, and the
  // page itself never changes the prices typed.
  await openPage(
    "/stock",
    `${row("6204")}${row("6205")}<button id="all">Save all</button><script>
       onclick = ({ target }) => target.id && fetch("/save", { method: "POST" });
     </script>`,
  );
  const enter = (row: number, value: string) => ({
    action: "fill",
    selector: `p:nth-child(${row}) input`,
    value,
  });
  const press = (selector: string) => ({ action: "click", selector });
  await agent.call({ actions: [enter(1, "2.1"), enter(2, "2.3")] });
  // The first button of the row is "More". As it sends nothing, the other row is not yet reported
  // as waiting.
  expect(await told(press("p:nth-child(1) button"))).not.toMatch("undone");
  // Now 6204 has been sent and 2.3 for 6205 has not, so that entry is named.
  expect(await told(press("#save6204"))).toMatch(/逐行填写并保存：\\nPrice 6205：2.3"}$/);
  expect(await told(press("#save6205"))).not.toMatch("undone");
  const both = [enter(1, "2.2"), enter(2, "2.4"), press("#save6204"), press("#save6205")];
  // After the first press 6205 is waiting as well, but its own button is the next action of the
  // same call, so no reminder is due.
  expect(await agent.call({ actions: both })).not.toMatch("undone");
  // "Save all" settles both rows. The later press on 6204 must therefore not name 2.5 for 6205 as
  // waiting.
  await agent.call({ actions: [enter(1, "2.3"), enter(2, "2.5"), press("#all")] });
  expect(await told(press("#save6204"))).not.toMatch("undone");
});

test("a letter is not sent to the last of several buyers unseen, though the page only draws another conversation", async () => {
  // The address stays the same whichever buyer is shown. The current name is merely bold text,
  // next to a price in larger type and a list with both names.
  await openPage(
    "/inbox",
    `<h1>Messages</h1><div style="display: flex"><div id="buyers"><h2>Sol + Garten</h2><h2>Nordlys</h2></div>
     <div><b id="buyer"></b><div style="height: 90px; overflow: auto"><p style="font-size: 40px">US$ 4.20</p></div>
     <p>Prices are <b>not</b> binding</p><textarea aria-label="Reply"></textarea><button>Send</button>
     <button id="price" onclick="this.textContent += ' 4.20'">Price</button></div></div>
     <script>
       buyers.onclick = ({ target }) => { buyer.textContent = target.textContent };
       document.querySelector("button").onclick = () => say(buyer.textContent);
     </script>`,
  );
  const turnTo = (text: string) => ({ action: "getbytext", text, subaction: "click" });
  const read = { action: "read" };
  const letter = [
    { action: "fill", selector: "textarea", value: "Dear Ms Vogt" },
    { action: "click", selector: "button" },
  ];
  // Both conversations have now been read and Nordlys is open, so the model may have either in
  // mind when it writes.
  for (const buyer of ["Sol + Garten", "Nordlys"]) await agent.call({ actions: [turnTo(buyer), read] });
  expect(await told({ action: "snapshot" })).toMatch(/"Reply" \[ref=e\d+\] in "Messages › Nordlys"/);
  // The message says that nothing has been clicked yet, that several conversations or inquiries
  // have been read, and where the text just filled in stands.
  const refusal = "还没有点击：你读过几个对话或询盘，刚才填写的在“Messages › Nordlys”中";
  // Repeating the letter does not get it through, and neither does a press elsewhere on the page
  // that turns to no buyer.
  for (const actions of [letter, letter, [{ action: "click", selector: "#price" }, ...letter]])
    expect(await agent.call({ actions })).toMatch(refusal);
  // After the refusal the press alone, without filling in again, goes through and sends to
  // Nordlys. The next whole letter is held again.
  await agent.call({ actions: letter.slice(1) });
  expect(await agent.call({ actions: letter })).toMatch(refusal);
  // The buyer is chosen in the same call as the letter, so there is no doubt whom it is for.
  await agent.call({ actions: [turnTo("Sol + Garten"), ...letter, read] });
  await agent.call({ actions: [turnTo("Nordlys"), { action: "snapshot" }] });
  await agent.call({ actions: letter });
  await expect.poll(() => site.said).toEqual(["Nordlys", "Sol + Garten", "Nordlys"]);
});

test("an offer is not sent unseen from the form of another buyer than the one last read", async () => {
  const form = "<p><label>Price <input></label><p><label>Pieces <input></label>";
  const inquiry = (buyer: string) => ({
    action: "open",
    url: site.page(`/of-${buyer}`, `<h1>${buyer}</h1>${form}<button onclick="say('${buyer}')">Send</button>`),
  });
  const [ferro, sol, nordlys] = ["Ferro", "Sol", "Nordlys"].map(inquiry);
  const read = { action: "read" };
  // No page has named this price.
  const fill = (label: string) => ({ action: "getbylabel", label, subaction: "fill", value: "6.35" });
  const send = { action: "click", selector: "button" };
  const offer = { actions: [fill("Price"), fill("Pieces"), send] };
  await openPage("/all", "<h1>Inquiries</h1><label>Buyer <input></label>");
  // Having read the list of inquiries, which has a field of its own, does not hold back the offer
  // to Ferro.
  await agent.call({ actions: [read, ferro, read] });
  await agent.call(offer);
  // Two inquiries have been read and Nordlys is the open one, so an offer that names no buyer is
  // held there.
  await agent.call({ actions: [sol, read, nordlys, read] });
  const held = await agent.call(offer);
  expect(held).toMatch(/还没有点击.*刚才填写的在“Nordlys”中/);
  // Nothing has been pressed, so the answer must not carry the warning against trying again by
  // itself.
  expect(held).not.toMatch("不要自动重试");
  // The same offer goes through once the call itself opens the buyer's page.
  await agent.call({ actions: [sol, ...offer.actions] });
  await expect.poll(() => site.said).toEqual(["Ferro", "Sol"]);
});

test("an offer whose form comes only when asked for is not sent unseen to the buyer last read", async () => {
  // Choosing a buyer draws the inquiry anew with no form in it. "Quote" and "Next" then bring one
  // step each, and the heading of a step bears the name of its button.
  await openPage(
    "/requests",
    `<p id="buyers"><button>Bellini</button> <button>Lumen</button></p><div id="inquiry"></div><script>
       const step = (fields, next) => "<h3>" + next + "</h3>" +
         fields.map((each) => "<p><label>" + each + " <input></label>").join("") + "<p><button>" + next + "</button>";
       buyers.onclick = ({ target }) => {
         inquiry.innerHTML = "<h1>" + target.textContent + " AS</h1><p>Lamps, please</p><button>Quote</button><div></div>";
       };
       inquiry.onclick = ({ target }) => {
         const form = inquiry.querySelector("div");
         if (target.textContent === "Quote") form.innerHTML = step(["Unit price", "Quantity"], "Next");
         if (target.textContent === "Next") form.innerHTML = step(["Ready by", "Harbour"], "Send");
         if (target.textContent === "Send") say(inquiry.querySelector("h1").textContent);
       };
     </script>`,
  );
  const press = (name: string) => ({ action: "getbyrole", role: "button", name, subaction: "click" });
  const fill = (label: string) => ({ action: "getbylabel", label, subaction: "fill", value: "6.35" });
  const read = { action: "read" };
  const first = [press("Quote"), fill("Unit price"), fill("Quantity"), press("Next")];
  const second = [fill("Ready by"), fill("Harbour"), press("Send")];
  await agent.call({ actions: [press("Bellini"), read, press("Lumen"), read] });
  // The form did not exist when the inquiries were read. The press on "Next" is held even so, and
  // the place named is made of the buyer's heading and that of the step.
  expect(await agent.call({ actions: first })).toMatch(/还没有点击.*刚才填写的在“Lumen AS › Next”中/);
  // With Bellini chosen in the call the first step goes through, and the second step may follow in
  // a call of its own without naming the buyer again.
  await agent.call({ actions: [press("Bellini"), ...first] });
  await agent.call({ actions: [...second, read] });
  await agent.call({ actions: [press("Lumen"), read] });
  await agent.call({ actions: first });
  await agent.call({ actions: second });
  await expect.poll(() => site.said).toEqual(["Bellini AS", "Lumen AS"]);
});

test("the first field of a form tells whose inquiry it answers, also in a dialog that hides the name", async () => {
  // The dialog lies over the whole page and sits in a shadow root, so the heading with the buyer's
  // name is neither visible nor among the dialog's own contents.
  await openPage(
    "/dialog",
    `<h1>Nordlys</h1><quote-dialog></quote-dialog><script>
       customElements.define("quote-dialog", class extends HTMLElement {
         connectedCallback() {
           this.attachShadow({ mode: "open" }).innerHTML =
             \`<div style="position: fixed; inset: 0; background: white"><h3>Quotation</h3>
                <label>Price <input></label> <label>Pieces <input></label></div>\`;
         }
       });
     </script>`,
  );
  // Just the first field carries the place. The pattern ends right after the reference of
  // "Pieces", so a repetition there would fail.
  expect(await told({ action: "snapshot" })).toMatch(
    /"Price" \[ref=e\d+\] in "Nordlys › Quotation"\n- textbox "Pieces" \[ref=e\d+\]$/,
  );
});

test("a list that holds only the rows in view says so, and no other does", async () => {
  const box = "height: 200px; overflow: auto";
  // The first three boxes scroll, but their text is in the page in full, also in the one that runs
  // from the bottom up. None of them may bring the hint.
  await openPage(
    "/rows",
    `<pre style="${box}">${"terms\n".repeat(99)}</pre><textarea style="${box}; width: 300px">${"terms\n".repeat(99)}</textarea>
     <div style="${box}; display: flex; flex-direction: column-reverse">${"<p>Hello</p>".repeat(99)}</div>
     <div id="list" style="${box}"><p>Anke, 250 lamps</p></div>`,
  );
  expect(await told({ action: "read" })).not.toMatch("scroll");
  // An empty stretch of 4000 px under a single row is how a list looks that draws its rows only
  // when they come into view. The read then advises scrolling first and reading again.
  await state("list.insertAdjacentHTML('beforeend', '<div style=height:4000px>')");
  expect(await told({ action: "read" })).toMatch("先 scroll 再 read");
});

test("a list that scrolls by itself, in a page that stands still, gives its next part", async () => {
  // The text field overflows too and comes first, but the list is what has to scroll. Its handler
  // removes itself, so the next part is added once.
  await openPage(
    "/endless",
    `<textarea style="height: 20px">${"line\n".repeat(9)}</textarea>
     <div id="list" style="height: 200px; overflow: auto"><p style="height: 400px">Rows 1 to 20</div>
     <script>
       list.onscroll = () => { list.onscroll = null; list.insertAdjacentHTML("beforeend", "<p>Rows 21 to 40"); };
     </script>`,
  );
  const scroll = { action: "scroll", direction: "down", amount: 900 };
  // The page cannot move, so a position above 0 has to be that of the list.
  expect(await told(scroll)).toMatch(/"y":[1-9]\d*,"appeared":\["Rows 21 to 40"\]/);
});

test("of several lists the one that is named scrolls, also by one of its rows", async () => {
  const list = (id: string) =>
    `<div id="${id}" style="height: 200px; overflow: auto"><p>Row</p><p style="height: 900px"></p></div>`;
  await openPage(
    "/lists",
    `${list("orders")}<div id="side">${list("offers")}</div><p style="height: 3000px">`,
  );
  // The first selector is a row inside its list, the second a box around one; either way the list
  // concerned moves.
  for (const selector of ["#orders p", "#side"])
    await told({ action: "scroll", direction: "down", amount: 90, selector });
  // The page is tall enough to scroll, so the 0 shows that neither call moved it instead.
  expect(await state("[scrollY, orders.scrollTop, offers.scrollTop].join()")).toBe("0,90,90");
});

test("what lies behind a dialog of the page is not pressed, and what else is covered is", async () => {
  // An empty layer and two dialogs lie over the page. "Yes" fades its dialog for 0.3 seconds, and
  // the end of that removes both the dialog and the layer. The cookie notice stays, though it
  // calls itself modal.
  await openPage(
    "/covered",
    `<style>div { position: fixed; transition: opacity 0.3s } label * { position: absolute }</style>
     <button id="send" onclick="say('sent')">Send</button> <p id="note"></p>
     <label><input id="agree" type="checkbox"><b style="width: 30px; height: 30px; background: red"></b></label>
     <div id="layer" style="inset: 0"></div>
     <div role="dialog" aria-modal="true" aria-label="Pay € 90?" style="top: 40%" ontransitionend="layer.remove(); remove()">
       <button id="yes" onclick="parentElement.style.opacity = 0; note.textContent = 'Paid'"><b>Yes</b></button></div>
     <div role="dialog" aria-modal="true" style="bottom: 0">We use cookies</div>`,
  );
  // The answer says that the dialog is in the way and names it, so the model knows what to deal
  // with first.
  expect(await told({ action: "click", selector: "#send" })).toMatch("被对话框“Pay € 90?”挡住");
  expect(site.said).toEqual([]);
  // The second click follows while the dialog is still fading or has just gone, and must reach
  // "Send" even though the cookie notice is still there.
  for (const selector of ["#yes", "#send"]) await told({ action: "click", selector });
  expect(site.said).toEqual(["sent"]);
  // The checkbox lies under the red square of its own label, which must not count as an obstacle.
  expect(await told({ action: "check", selector: "#agree" })).toMatch("checked");
});

test("who agrees to a site's terms reads that the user has to hear of them", async () => {
  await openPage(
    "/terms",
    `<label><input id="terms" type="checkbox"> I accept payment after 120 days</label>
     <label><input id="news" type="checkbox"> Send me news</label>`,
  );
  expect(await told({ action: "click", selector: "#news" })).not.toMatch("替用户同意");
  // The notice speaks of agreeing on the user's behalf. Ticking the box for news above does not
  // bring it.
  expect(await told({ action: "click", selector: "#terms" })).toMatch("替用户同意");
  // This click takes the tick away again, so nothing has been agreed to.
  expect(await told({ action: "click", selector: "#terms" })).not.toMatch("替用户同意");
});

test("a text that is pressed is what the user sees of it, not all that holds it, nor a script", async () => {
  // The surrounding div contains "18" as well, and pressing it would report the whole row of days.
  // The name after the slashes stands nowhere but in the script.
  await openPage(
    "/calendar",
    `<div id="days"><span>8</span> <span>18</span> <span>28</span></div>
     <script>days.onclick = ({ target }) => say(target.textContent); // Only here: Ningbo</script>`,
  );
  const press = (text: string) => told({ action: "getbytext", text, subaction: "click" });
  expect(await press("18")).toMatch(/span "18"/);
  // The answer says that there is no such element: text inside a script is not something the user
  // sees.
  expect(await press("Ningbo")).toMatch("没有这个元素");
  await expect.poll(() => site.said).toEqual(["18"]);
});
