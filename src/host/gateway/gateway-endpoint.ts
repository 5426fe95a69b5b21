/** What the host presents to the gateway. Never log it and never send it to a page. */
export interface GatewayCredential {
  /** The request headers, names in lower case: either `authorization` or `cookie`. */
  headers: Record<string, string>;
  /** 16 hexadecimal digits that tell one credential from another. */
  fingerprint: string;
}

export interface GatewayEndpoint {
  baseUrl: string;
  credential: GatewayCredential | null;
}

/** What a caller saw of the credential in force before a slow step. */
export interface CredentialExpectation {
  baseUrl: string;
  fingerprint: string | null;
}
