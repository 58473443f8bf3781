import { fetchOutside as route } from "../../shared/api/outsideFetch.ts";
import type { HostDomain } from "../api/HostDomain.ts";
import { handle } from "../api/handle.ts";
import { fetchOutside } from "./fetchOutside.ts";
import { findLocalAddress } from "./findLocalAddress.ts";

export function createNetwork(fetchFrom: typeof fetch): HostDomain {
  return {
    routes: (api) => handle(api, route, (request) => fetchOutside(request, fetchFrom)),
    commands: { get_local_ip: findLocalAddress },
  };
}
