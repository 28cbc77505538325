import { addressDialog } from '../../ui/page/index.ts';

type Question = Parameters<typeof addressDialog>[0];

/** Asks with whom to share a chat, or those of a workspace. */
export const shareDialog = (question: Pick<Question, 'title' | 'body' | 'service' | 'send'>) =>
  addressDialog({
    ...question,
    layer: 'zuvShareModal',
    ids: { email: 'shEmail', error: 'shErr', go: 'shGo', close: 'shClose' },
    go: 'Compartir',
    busy: 'Compartiendo…',
  });
