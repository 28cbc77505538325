export interface HttpsRequest {
  url: string;
  method?: string;
  headers?: Record<string, string>;
  body?: string | Uint8Array;
  /** For the whole exchange, from connecting to the last byte. */
  timeoutMs: number;
  maxBytes: number;
  signal?: AbortSignal;
}

export interface HttpsResponse {
  status: number;
  headers: Record<string, string | string[] | undefined>;
  body: Buffer;
}

/** Never follows a redirect. Rejects on a transport failure, a timeout or an oversized body; any status is an answer. */
export type HttpsClient = (request: HttpsRequest) => Promise<HttpsResponse>;
