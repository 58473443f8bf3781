import { Message, type MessageBus, MessageType, sessionBus, type Variant } from "@jellybrick/dbus-next";

/** Long enough for a service that the bus has to start first. */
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

/** The D-Bus types of the values, then the values. */
type BusAnswer = [signature: string, ...values: unknown[]];

/** What other programs may read and call of an object of ours. */
export interface BusInterface {
  name: string;
  properties: Record<string, Variant>;
  // biome-ignore lint/suspicious/noExplicitAny: each method knows the types of its own arguments
  methods: Record<string, (...args: any[]) => BusAnswer>;
}

/** The user's D-Bus session: the way to most services of a Linux desktop. */
export class SessionBus {
  readonly raw: MessageBus;

  private constructor(raw: MessageBus) {
    this.raw = raw;
  }

  /** Nothing where no session bus runs. */
  static async connect(): Promise<SessionBus | undefined> {
    const raw = sessionBus();
    const connected = await new Promise<boolean>((resolve) => {
      raw.once("connect", () => resolve(true));
      // Without a listener for later ones, the end of the user's session would end the program.
      raw.on("error" as never, () => resolve(false));
      setTimeout(() => resolve(false), ANSWER_LIMIT_MS).unref();
    });
    if (connected) return new SessionBus(raw);
    raw.disconnect();
    return undefined;
  }

  /** Fails with the service's own error, and when it does not answer in time. */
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

  /** Hears one kind of signal; the returned function ends that. Await it before the call that causes one. */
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

  /** Lets other programs use an object of ours. */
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
      // The library refuses what nobody answers.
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
