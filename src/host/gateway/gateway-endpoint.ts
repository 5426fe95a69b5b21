/** The credential for the gateway. Never log it or send it to a page. */
export interface GatewayCredential {
  /** The request headers, names in lower case: either `authorization` or `cookie`. */
  headers: Record<string, string>;
  /** 16 hexadecimal digits that identify the credential. */
  fingerprint: string;
}

export interface GatewayEndpoint {
  baseUrl: string;
  credential: GatewayCredential | null;
}

/** The credential that was in force before a slow step. */
export interface CredentialExpectation {
  baseUrl: string;
  fingerprint: string | null;
}
