// A page whose data is React's. Built by the test that visits it.
import { Select } from "radix-ui";
import { createElement as element, useState } from "react";
import { createRoot } from "react-dom/client";

/**
 * The select below offers both names, and the state starts with the first, so choosing the second
 * is a real change.
 */
const ports = ["Hai Phong", "Saigon"];

/**
 * Keeps the whole order in one state object and prints it as JSON in the output, so the output
 * tells what React has taken in, not merely what the fields display. The field called fixed stands
 * outside that state: its value is a constant, so React puts the word back after typing.
 */
function OrderForm() {
  const [order, setOrder] = useState({ company: "", isAgreed: false, port: "Hai Phong", terms: "FOB" });
  // Merges into the latest state rather than the one of this render, so a port and terms set in
  // quick succession both survive.
  const change = (part: Partial<typeof order>) => setOrder((before) => ({ ...before, ...part }));
  const { company, isAgreed, port, terms } = order;
  return [
    element("input", {
      key: "company",
      id: "company",
      value: company,
      onChange: (event) => change({ company: event.currentTarget.value }),
    }),
    element("input", {
      key: "agree",
      id: "agree",
      type: "checkbox",
      checked: isAgreed,
      onChange: (event) => change({ isAgreed: event.currentTarget.checked }),
    }),
    element(
      "select",
      {
        key: "port",
        id: "port",
        value: port,
        onChange: ({ target }) => change({ port: (target as HTMLSelectElement).value }),
      },
      ports.map((name) => element("option", { key: name }, name)),
    ),
    element(
      Select.Root,
      { key: "terms", value: terms, onValueChange: (terms: string) => change({ terms }) },
      element(Select.Trigger, { id: "terms" }, element(Select.Value)),
      element(
        Select.Portal,
        null,
        element(
          Select.Content,
          null,
          element(
            Select.Viewport,
            null,
            ["FOB", "CIF"].map((name) =>
              element(Select.Item, { key: name, value: name }, element(Select.ItemText, null, name)),
            ),
          ),
        ),
      ),
    ),
    element("input", { key: "fixed", id: "fixed", value: "fixed", onChange: () => {} }),
    element("output", { key: "order", id: "order" }, JSON.stringify(order)),
  ];
}

// The body itself is the root, without a wrapper.
createRoot(document.body).render(element(OrderForm));
