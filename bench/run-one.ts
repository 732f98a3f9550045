import { measurements } from "./measure";

// Runs the built bench that is named, and prints its part of the table.
const [, , subject = ""] = process.argv;
await import(/* @vite-ignore */ `./${subject}.mjs`);
console.log(`\n${subject}`);
for (const { name, took, limitMs, ratio } of measurements) {
  const time = `${took.toFixed(took < 10 ? 2 : 0)} ms`.padStart(10);
  const limit = limitMs === undefined ? "" : `  limit ${limitMs} ms${took > limitMs ? "  TOO SLOW" : ""}`;
  const plain = ratio === undefined ? "" : `  ${ratio.toFixed(1)} x the plain way`;
  console.log(`${time}  ${name}${limit}${plain}`);
}
