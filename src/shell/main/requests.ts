import { ANSWER_ADDRESS, withoutFragment } from '../wire.ts';
import type { Session } from './pipe.ts';

// Without allow-popups, nothing in the document can open a window. Modals carry the question before a close.
const SANDBOX = 'sandbox allow-scripts allow-same-origin allow-forms allow-modals allow-pointer-lock';

const DOCUMENT_HEADERS = { 'Content-Type': 'text/html; charset=utf-8', 'Content-Security-Policy': SANDBOX };
const ANSWER_HEADERS = { 'Content-Type': 'text/plain; charset=utf-8', 'Access-Control-Allow-Origin': '*' };

export interface Paused {
  requestId: string;
  frameId: string;
  resourceType: string;
  request: { url: string; method: string; headers: Record<string, string>; postData?: string };
}

/** What a window serves to its page. */
interface Served {
  url: string;
  document(): Promise<Buffer>;
  /** The next piece of the answer with this ticket; undefined when the ticket is not this window's. */
  answer(ticket: string): Promise<string> | undefined;
}

/** A window whose page comes from a server. */
interface Remote {
  url: string;
  /** Decides on the requests of its page, of the frames in it, and of whoever else asks that server. */
  judge(paused: Paused): Verdict;
}

export type Site = Served | Remote;

export type Verdict =
  | { refusal: 'Aborted' | 'ConnectionRefused' }
  /** The window shows this document, and nobody is asked. */
  | { document: string }
  | { headers?: Record<string, string> };

const entriesOf = (headers: object) => Object.entries(headers).map(([name, value]) => ({ name, value }));

/**
 * `sites` are keyed by their main frame. This is the browser's session: a page's comes too late for its document.
 * Answers what also stops the requests to a server, which the window that shows it then judges.
 */
export function serveRequests(browser: Session, sites: ReadonlyMap<string, Site>): (url: string) => void {
  const servers = new Set<string>();

  async function fulfil(requestId: string, headers: object, content: Promise<Buffer | string> | undefined) {
    const body = await content?.catch(() => undefined);
    if (body === undefined) return browser.tell('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
    browser.tell('Fetch.fulfillRequest', {
      requestId,
      responseCode: 200,
      responseHeaders: entriesOf(headers),
      body: Buffer.from(body).toString('base64'),
    });
  }

  function carryOut(requestId: string, verdict: Verdict): void {
    if ('refusal' in verdict) browser.tell('Fetch.failRequest', { requestId, errorReason: verdict.refusal });
    else if ('document' in verdict) void fulfil(requestId, DOCUMENT_HEADERS, Promise.resolve(verdict.document));
    else browser.tell('Fetch.continueRequest', { requestId, headers: verdict.headers && entriesOf(verdict.headers) });
  }

  browser.on('Fetch.requestPaused', (paused: Paused) => {
    const { requestId, frameId, resourceType, request } = paused;
    const all = [...sites.values()];
    // Of a frame inside a page nothing tells whose it is. Only pages from a server have some.
    const site = sites.get(frameId) ?? all.find((one) => 'judge' in one);
    const isForAnswer = request.url.startsWith(ANSWER_ADDRESS);
    if (site && 'judge' in site && !isForAnswer) {
      carryOut(requestId, site.judge(paused));
    } else if (resourceType === 'Document') {
      // No other document loads, not even in a frame: there it would share the page's permissions.
      const isOwn = site && 'document' in site && withoutFragment(request.url) === site.url;
      void fulfil(requestId, DOCUMENT_HEADERS, isOwn ? site.document() : undefined);
    } else {
      const answers = all.map((one) => 'answer' in one && one.answer(request.postData ?? ''));
      void fulfil(requestId, ANSWER_HEADERS, answers.find(Boolean) || undefined);
    }
  });

  function stop(): void {
    const patterns = [`${new URL(ANSWER_ADDRESS).origin}/*`, ...servers].map((urlPattern) => ({ urlPattern }));
    browser.tell('Fetch.enable', { patterns: [{ urlPattern: '*', resourceType: 'Document' }, ...patterns] });
  }

  stop();
  return (url) => {
    servers.add(`${new URL(url).origin}/*`);
    stop();
  };
}
