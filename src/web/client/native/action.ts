import type { Parts } from '../parts.ts';

/**
 * Does something beside the page. `action` says what, with its own fields beside it. What answers a dialog names that
 * by its `id`. `tellsRefusal`: the caller says himself why the server would not begin.
 */
export type NativeAction = <Answer = unknown>(
  data: { action: string; [field: string]: unknown },
  tellsRefusal?: boolean,
) => Promise<Answer>;

interface ActionAnswer {
  next: number;
  revision?: number;
}

/** Answers what the server asks beside its page. Each acts once, in turn with all other input; a list only tells. */
export function createNativeAction(parts: Parts): NativeAction {
  const { state } = parts;
  return <Answer>(data: { action: string }, tellsRefusal?: boolean) => {
    const { client, context } = state;
    const { request, delivery, queue } = parts;
    if (data.action === 'list') return request<Answer>('/native', { client, ...data });
    const operationId = crypto.randomUUID();
    return queue.queueOperation(() => {
      const { seq, epoch } = state;
      return delivery.perform({ client, id: operationId, seq, epoch }, () =>
        request<ActionAnswer>('/native', { client, ...data, operationId, seq, epoch, context }),
      );
    }, tellsRefusal) as Promise<Answer>;
  };
}
