import { BlockList, isIP } from "node:net";

const privateAddresses = new BlockList();
for (const [network, prefix] of [
  ["0.0.0.0", 8],
  ["10.0.0.0", 8],
  ["127.0.0.0", 8],
  ["169.254.0.0", 16],
  ["172.16.0.0", 12],
  ["192.168.0.0", 16],
] as const)
  privateAddresses.addSubnet(network, prefix, "ipv4");
for (const [network, prefix] of [
  ["::", 127], // the unspecified address and this computer itself
  ["fc00::", 7],
  ["fe80::", 10],
] as const)
  privateAddresses.addSubnet(network, prefix, "ipv6");

/** Also true for what is no address at all. An IPv4 address within an IPv6 one is judged as itself. */
export function isPrivateAddress(address: string): boolean {
  const family = isIP(address);
  // A zone names an interface of this computer.
  if (family === 0 || address.includes("%")) return true;
  return privateAddresses.check(address, family === 4 ? "ipv4" : "ipv6");
}
