/*
 * Answers three requests about the digital humans stored on an account: its status, its products,
 * and a change of one product's name and wake word. Every handler is wrapped in `signedIn`, so it
 * runs only for an account whose token matches. The change is written into the stored product
 * itself, so the next product list carries it.
 */
import type { CloudState } from "./cloudState.ts";
import { CREDENTIALS, failure, signedIn, success } from "./envelopes.ts";
import type { StandIn } from "./StandIn.ts";

export interface StoredDigitalHuman {
  status: "已开通" | "已过期" | "已禁用";
  expireTime: string;
  /** As the service lists them. */
  products: {
    Id: string;
    ProductType: string;
    Name: string;
    WakeWord: string;
    SdkShareCode: string;
    SdkDisplayInstanceID: string;
  }[];
}

/** The account's digital humans: it keeps the names and wake words that the user gives them. */
export function serveDigitalHumans(service: StandIn, state: CloudState): void {
  const headers = CREDENTIALS;
  service.route(
    "GET",
    "/api/digitalHuman/account",
    { headers },
    signedIn(state, "headers", ({ digitalHuman }) =>
      success({
        Status: digitalHuman?.status ?? "未开通",
        ExpireTime: digitalHuman?.expireTime ?? "",
        ProductCount: digitalHuman?.products.length ?? 0,
      }),
    ),
  );
  service.route(
    "GET",
    "/api/digitalHuman/products",
    { headers },
    signedIn(state, "headers", ({ digitalHuman }) => success({ List: digitalHuman?.products ?? [] })),
  );
  service.route(
    "POST",
    "/api/digitalHuman/update",
    { headers, form: ["Id", "Name", "WakeWord"] },
    signedIn(state, "headers", ({ digitalHuman }, { body: { Id, Name = "", WakeWord = "" } }) => {
      // An account without digital humans and an unknown Id both give undefined here, and so end
      // in the same failure.
      const product = digitalHuman?.products.find((known) => known.Id === Id);
      if (!product) return failure("产品不存在");
      // The product itself is left out of the comparison; otherwise saving a new wake word under
      // an unchanged name would fail as a duplicate.
      if (digitalHuman?.products.some((other) => other !== product && other.Name === Name)) {
        return failure("已有同名的产品");
      }
      Object.assign(product, { Name, WakeWord });
      return success();
    }),
  );
}
