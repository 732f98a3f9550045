/*
 * Decides whether a URL is reached without the proxy, by testing its host and port against each
 * entry of a list. An entry is tried as a network, then as a bare address, then as a name pattern,
 * and one match is enough.
 */
import { BlockList, isIP } from "node:net";
import { bareHost } from "./public-address";

/** Reads the exceptions as the hidden browser does: names, "*.name" or ".name", networks, each with a port or without. */
export function isBypassed(url: URL, exceptions: string): boolean {
  const host = bareHost(url);
  // `URL` leaves the port empty when it is the scheme's default, yet an exception may name it.
  const port = url.port || (url.protocol === "https:" ? "443" : "80");
  return exceptions
    .split(/[,;\s]+/)
    .filter(Boolean)
    .some((exception) => covers(exception.toLowerCase(), host, port));
}

function covers(exception: string, host: string, port: string): boolean {
  if (exception.includes("/")) return isInNetwork(host, exception);
  // Must come before the port is split off, or "::1" would be read as the name ":" with port 1.
  if (isIP(exception)) return exception === host;
  const [, pattern = "", onlyPort] = /^(.*?)(?::(\d+))?$/.exec(exception) ?? [];
  if (onlyPort && onlyPort !== port) return false;
  const name = pattern.replace(/^\[|\]$/g, "");
  const [start = "", ...others] = (name.startsWith(".") ? `*${name}` : name).split("*");
  const end = others.at(-1);
  if (end === undefined) return host === start;
  // The length keeps both ends from sharing characters: "ab*bc" does not cover "abc". Likewise
  // "*.books.example" covers "a.books.example" but not "books.example".
  return host.length >= start.length + end.length && host.startsWith(start) && host.endsWith(end);
}

function isInNetwork(host: string, network: string): boolean {
  const [address = "", prefix] = network.split("/");
  const family = isIP(address);
  // A host name is not looked up, so it is in no network.
  if (family === 0 || isIP(host) !== family) return false;
  const type = family === 4 ? "ipv4" : "ipv6";
  const list = new BlockList();
  try {
    list.addSubnet(address, Number(prefix), type);
  } catch {
    return false; // such as "10.0.0.0/99"
  }
  return list.check(host, type);
}
