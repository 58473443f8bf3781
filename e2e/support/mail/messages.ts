/** Headers and a body, as they lie on a server. Texts are written as UTF-8; bytes stay as they are. */
export function rawMessage(
  headers: Record<string, string | Buffer>,
  body: string | Buffer = "Hello",
): Buffer {
  const all = {
    From: "Anna Weber <anna@buyer.example>",
    To: "sales@trader.example",
    Subject: "Inquiry",
    Date: new Date().toUTCString(),
    "MIME-Version": "1.0",
    "Content-Type": "text/plain; charset=utf-8",
    ...headers,
  };
  return entity(all, body);
}

/** One part of a multipart body. */
export function entity(headers: Record<string, string | Buffer>, body: string | Buffer): Buffer {
  const lines = Object.entries(headers).flatMap(([name, value]) =>
    value ? [`${name}: `, value, "\r\n"] : [],
  );
  return joined([...lines, "\r\n", body]);
}

export function multipart(headers: Record<string, string | Buffer>, kind: string, parts: Buffer[]): Buffer {
  const body = joined([...parts.flatMap((part) => ["--part\r\n", part, "\r\n"]), "--part--\r\n"]);
  return rawMessage({ ...headers, "Content-Type": `multipart/${kind}; boundary=part` }, body);
}

export function textPart(text: string, kind = "plain"): Buffer {
  return entity({ "Content-Type": `text/${kind}; charset=utf-8` }, text);
}

export function filePart(headers: Record<string, string | Buffer>, content: Buffer): Buffer {
  const encoded = content.toString("base64").replace(/.{76}/g, "$&\r\n");
  return entity(
    { "Content-Type": "application/octet-stream", "Content-Transfer-Encoding": "base64", ...headers },
    encoded,
  );
}

export function attachment(name: string, content: Buffer): Buffer {
  return filePart({ "Content-Disposition": `attachment; filename="${name}"` }, content);
}

export function joined(pieces: (string | Buffer)[]): Buffer {
  return Buffer.concat(pieces.map((piece) => Buffer.from(piece)));
}
