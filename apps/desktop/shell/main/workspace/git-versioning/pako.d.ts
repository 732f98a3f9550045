/**
 * Types the default export of pako as one function, inflate, bytes in and bytes out.
 */
declare module "pako" {
  const pako: { inflate(bytes: Uint8Array): Uint8Array };
  export default pako;
}
