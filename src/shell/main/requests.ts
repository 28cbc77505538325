import { ANSWER_ADDRESS, withoutFragment } from '../wire.ts';
import type { Session } from './pipe.ts';

// Without allow-popups, nothing in the document can open a window. Modals carry the question before a close.
const SANDBOX = 'sandbox allow-scripts allow-same-origin allow-forms allow-modals allow-pointer-lock';

const DOCUMENT_HEADERS = { 'Content-Type': 'text/html; charset=utf-8', 'Content-Security-Policy': SANDBOX };
const ANSWER_HEADERS = { 'Content-Type': 'text/plain; charset=utf-8', 'Access-Control-Allow-Origin': '*' };

/** What a window serves to its page. */
export interface Site {
  url: string;
  document(): Promise<Buffer>;
  /** The next piece of the answer with this ticket; undefined when the ticket is not this window's. */
  answer(ticket: string): Promise<string> | undefined;
}

interface Paused {
  requestId: string;
  frameId: string;
  resourceType: string;
  request: { url: string; postData?: string };
}

/** `sites` are keyed by their main frame. This is the browser's session: a page's comes too late for its document. */
export function serveRequests(browser: Session, sites: ReadonlyMap<string, Site>): void {
  async function fulfil(requestId: string, headers: object, content: Promise<Buffer | string> | undefined) {
    const body = await content?.catch(() => undefined);
    if (body === undefined) return browser.tell('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
    browser.tell('Fetch.fulfillRequest', {
      requestId,
      responseCode: 200,
      responseHeaders: Object.entries(headers).map(([name, value]) => ({ name, value })),
      body: Buffer.from(body).toString('base64'),
    });
  }

  browser.on('Fetch.requestPaused', ({ requestId, frameId, resourceType, request }: Paused) => {
    if (resourceType === 'Document') {
      // No other document loads, not even in a frame: there it would share the page's permissions.
      const site = sites.get(frameId);
      void fulfil(
        requestId,
        DOCUMENT_HEADERS,
        withoutFragment(request.url) === site?.url ? site.document() : undefined,
      );
    } else {
      const answers = [...sites.values()].map((site) => site.answer(request.postData ?? ''));
      void fulfil(requestId, ANSWER_HEADERS, answers.find(Boolean));
    }
  });
  browser.tell('Fetch.enable', {
    patterns: [{ urlPattern: '*', resourceType: 'Document' }, { urlPattern: `${new URL(ANSWER_ADDRESS).origin}/*` }],
  });
}
