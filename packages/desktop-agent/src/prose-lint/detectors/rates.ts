/** How often something occurs in a thousand characters. */
export function perThousand(count: number, chars: number): number {
  return (count * 1000) / chars;
}

/** "83.3" */
export function oneDecimal(value: number): string {
  return (Math.round(value * 10) / 10).toFixed(1);
}

/** "60%" */
export function percent(share: number): string {
  return `${Math.round(share * 100)}%`;
}
