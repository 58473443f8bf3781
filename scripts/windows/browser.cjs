// Becomes browser.exe: hands its arguments and its pipes to this computer's own browser.
const net = require("node:net");

const connection = net.connect(Number(process.env.TAVO_BROWSER_PORT), "127.0.0.1", () => {
  connection.write(`${JSON.stringify(process.argv.slice(2))}\n`);
  const [input, output] = [3, 4].map((fd) => new net.Socket({ fd }));
  for (const pipe of [input, output]) pipe.on("error", () => {});
  input.pipe(connection);
  connection.pipe(output);
});
connection.on("error", () => {});
connection.on("close", () => process.exit(0));
