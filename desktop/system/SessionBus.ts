import { Message, type MessageBus, MessageType, sessionBus, type Variant } from "@jellybrick/dbus-next";

/** How long a service may take to answer. The bus may have to start it first. */
const ANSWER_LIMIT_MS = 5000;

export interface BusCall {
  destination: string;
  path: string;
  interface: string;
  member: string;
  /** The D-Bus types of `body`. */
  signature?: string;
  body?: unknown[];
}

/** An answer to another program: the D-Bus types of the values, then the values themselves. */
type BusAnswer = [signature: string, ...values: unknown[]];

/** An object of this program that others can use over D-Bus: its properties and methods. */
export interface BusInterface {
  name: string;
  properties: Record<string, Variant>;
  // biome-ignore lint/suspicious/noExplicitAny: each method knows the types of its own arguments
  methods: Record<string, (...args: any[]) => BusAnswer>;
}

/** A connection to the user's D-Bus session, through which Linux desktops offer most of their services. */
export class SessionBus {
  readonly raw: MessageBus;

  private constructor(raw: MessageBus) {
    this.raw = raw;
  }

  /** Resolves with undefined if no session bus runs. */
  static async connect(): Promise<SessionBus | undefined> {
    const raw = sessionBus();
    const connected = await new Promise<boolean>((resolve) => {
      raw.once("connect", () => resolve(true));
      // The listener stays after connecting: the connection breaks when the user logs out, and an "error" event without
      // a listener would crash the host.
      raw.on("error" as never, () => resolve(false));
      setTimeout(() => resolve(false), ANSWER_LIMIT_MS).unref();
    });
    if (connected) return new SessionBus(raw);
    raw.disconnect();
    return undefined;
  }

  /** Calls a service. Fails with the service's error, or if there is no answer within `ANSWER_LIMIT_MS`. */
  async call(call: BusCall): Promise<unknown[]> {
    let timer: NodeJS.Timeout | undefined;
    const late = new Promise<never>((_, reject) => {
      timer = setTimeout(
        () => reject(new Error(`${call.interface}.${call.member} did not answer`)),
        ANSWER_LIMIT_MS,
      );
    });
    try {
      const answer = await Promise.race([this.raw.call(new Message(call)), late]);
      return answer?.body ?? [];
    } finally {
      clearTimeout(timer);
    }
  }

  /**
   * Listens for one kind of signal. Returns the function that stops it. Await this before making a call that triggers
   * the signal, or the signal may be missed.
   */
  async onSignal(
    { interface: name, member, path }: { interface: string; member: string; path?: string },
    listener: (body: unknown[], sender: string) => void,
  ): Promise<() => void> {
    const rule = `type='signal',interface='${name}',member='${member}'${path ? `,path='${path}'` : ""}`;
    const hear = (message: Message) => {
      if (message.type !== MessageType.SIGNAL || message.interface !== name || message.member !== member)
        return;
      if (path === undefined || message.path === path) listener(message.body, message.sender);
    };
    this.raw.on("message", hear);
    await this.#match("AddMatch", rule);
    return () => {
      this.raw.off("message", hear);
      this.#match("RemoveMatch", rule).catch(() => {});
    };
  }

  #match(member: "AddMatch" | "RemoveMatch", rule: string): Promise<unknown[]> {
    return this.call({
      destination: "org.freedesktop.DBus",
      path: "/org/freedesktop/DBus",
      interface: "org.freedesktop.DBus",
      member,
      signature: "s",
      body: [rule],
    });
  }

  /** Offers an object to other programs at this path. */
  serve(path: string, { name, properties, methods }: BusInterface): void {
    const answerTo = (call: Message): BusAnswer | undefined => {
      if (call.interface === name) return methods[call.member]?.(...call.body);
      if (call.interface !== "org.freedesktop.DBus.Properties" || call.body[0] !== name) return undefined;
      if (call.member === "GetAll") return ["a{sv}", properties];
      const property = call.member === "Get" ? properties[call.body[1] as string] : undefined;
      return property && ["v", property];
    };
    this.raw.addMethodHandler((call: Message) => {
      const answer = call.path === path ? answerTo(call) : undefined;
      // With false, the D-Bus library itself answers the call with an error.
      if (!answer) return false;
      const [signature, ...values] = answer;
      this.raw.send(Message.newMethodReturn(call, signature, values));
      return true;
    });
  }

  close(): void {
    this.raw.disconnect();
  }
}
