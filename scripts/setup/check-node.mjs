// Imported before anything else, and written so that an old version of Node can read it.
const [major, minor] = process.versions.node.split(".").map(Number);
if (major < 20 || major === 21 || (major === 20 && minor < 19) || (major === 22 && minor < 12)) {
  console.error(
    `Tessary needs Node.js 20.19, 22.12 or later, and this is ${process.versions.node}: https://nodejs.org`,
  );
  process.exit(1);
}
