import { measurements } from "./measure";

// Runs the built bench that is named, and prints its part of the table.
const [, , subject = ""] = process.argv;
await import(/* @vite-ignore */ `./${subject}.mjs`);
console.log(`\n${subject}`);
for (const { name, took, limitMs, limitMB, ratio } of measurements) {
  const [unit, most, verdict] = limitMB === undefined ? ["ms", limitMs, "TOO SLOW"] : ["MB", limitMB, "TOO MUCH"];
  const time = `${took.toFixed(took < 10 ? 2 : 0)} ${unit}`.padStart(10);
  const limit = most === undefined ? "" : `  limit ${most} ${unit}${took > most ? `  ${verdict}` : ""}`;
  const plain = ratio === undefined ? "" : `  ${ratio.toFixed(1)} x the plain way`;
  console.log(`${time}  ${name}${limit}${plain}`);
}
