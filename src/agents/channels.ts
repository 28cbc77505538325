import type { CliHouse, GrokStatus, GrokUsage, ModelEntry } from '../accounts/records.ts';
import type { Answer, Refusal } from '../base/answer.ts';
import type {} from '../bridge/channels.ts';
import type { CliUpdateResult, GrokDeviceAuth, GrokUpdateResult, LatencyPhase, LatencyReport } from './records.ts';

declare module '../bridge/channels.ts' {
  interface Invokes {
    'auth:grok-setup'(): Answer<{ installed: boolean; version: string }>;
    'auth:grok-login'(): Answer<GrokStatus>;
    'auth:grok-set-key'(key: string): Answer<GrokStatus>;
    'auth:grok-logout'(): Answer;
    'auth:grok-update'(): GrokUpdateResult | Refusal;
    'grok:usage'(): GrokUsage;
    'grok:models'(): ModelEntry[];

    /** A forced update. `minVersion` counts only as three numbers joined by dots. */
    'cli:update'(request: CliHouse | { provider: CliHouse; minVersion?: string }): CliUpdateResult;
    /** Asked only through the engine relay: the page has no member for it. */
    'meta:models'(): ModelEntry[];

    /** The last `count` turns, ten unless told; null on an error. */
    'latencia:ultimas'(count?: number): LatencyReport | null;

    // Gemini is retired. Nothing handles these, so every call rejects.
    'auth:gemini-setup'(): never;
    'auth:gemini-login'(): never;
    'auth:gemini-set-key'(key: string): never;
    'gemini:models'(): never;
  }

  interface Sends {
    /** Stamped when it arrives. Only the first mark of a phase counts. */
    'latencia:marca'(mark: { reqId: string; fase: LatencyPhase }): void;
  }

  interface Events {
    'grok:stage': string;
    'grok:device-auth': GrokDeviceAuth;
    /** Never sent. */
    'gemini-connect': undefined;
  }
}
