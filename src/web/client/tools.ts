// What the mirrored page cannot show: how the connection stands, what needs a decision, and text that was saved. F10
// opens it.
import type { InterruptedExecution, PageSnapshot, UnconfirmedInput } from '../records.ts';
import { isEditable } from './edits.ts';
import { button, make } from './elements.ts';
import type { Parts } from './parts.ts';

const TOAST = 6000;
const QUIET = /^(Conectado|Preparando|Recuperando)/;
const NO_TOAST = /^(Conectado|Preparando|Recuperando|Reconectando|Recargando)/;

const UNCONFIRMED = 'Una acción quedó sin confirmación. Revisa su resultado antes de repetirla. ';

const interrupted = (count: number) =>
  `Ejecución pausada tras una caída: ${count} intento(s) sin resultado confirmado. Revisa el historial y los archivos: ` +
  'reintentar podría repetir cambios ya realizados.';

export function createTools(parts: Parts, signOut: () => void) {
  const { state } = parts;
  const tell = (error: unknown) => parts.edits.tell(error);
  const status = make('p', { id: 'web-status-line', hidden: true });
  const recovery = make('section', { hidden: true });
  const drafts = make('details', { hidden: true }, make('summary', { textContent: 'Borradores recuperados' }));
  const stop = button('Detener todo', () => parts.control.stopAll());
  const leave = button('Salir', signOut);
  const dialog = make('dialog', { id: 'web-tools', className: 'web-native-dialog', hidden: true, tabIndex: -1 });
  dialog.append(
    button('Cerrar', () => dialog.close()),
    status,
    stop,
    recovery,
    drafts,
    leave,
  );
  // The field that had the focus gets it back, but no caret, and would take no letter.
  dialog.addEventListener('close', () => {
    const field = document.activeElement;
    if (!isEditable(field)) return;
    state.isApplying = true;
    field.blur();
    field.focus({ preventScroll: true });
    state.isApplying = false;
  });
  const toast = make('div', { id: 'web-notice', role: 'alert', hidden: true });
  // For whoever has no F10.
  const opener = Object.assign(button('⋯', show), { id: 'web-tools-open', ariaLabel: 'Herramientas', hidden: true });
  document.body.append(dialog, toast, opener);
  let toastTimer: ReturnType<typeof setTimeout> | undefined;
  /** What the section was built from: one that the user has closed does not open again by itself. */
  let signature = '';

  function notice(text: string): void {
    status.textContent = text;
    status.hidden = QUIET.test(text);
    if (!state.session || NO_TOAST.test(text)) return;
    toast.textContent = text;
    toast.hidden = false;
    clearTimeout(toastTimer);
    toastTimer = setTimeout(() => {
      toast.hidden = true;
    }, TOAST);
  }

  function show(): void {
    if (!state.session || dialog.open) return;
    dialog.showModal();
    // Whoever is writing as it opens would press its first button with the next space.
    dialog.focus();
  }

  /** Pressed twice, it would overtake itself. */
  function decision(label: string, decide: () => Promise<void>): HTMLButtonElement {
    const press = button(label, async () => {
      press.disabled = true;
      await decide().catch((error) => {
        press.disabled = false;
        tell(error);
      });
    });
    return press;
  }

  function showRecovery(pending: UnconfirmedInput[], executions: InterruptedExecution[]): void {
    const now = JSON.stringify([pending, executions]);
    if (now === signature) return;
    signature = now;
    const questions: HTMLElement[] = pending.map(({ key }) => {
      const press = decision('He revisado: continuar sin repetir', () => parts.control.review(key));
      return make('p', {}, UNCONFIRMED, press);
    });
    if (executions.length > 0) {
      const tasks = executions.map(({ convId, reqId }) => make('li', { textContent: `${convId} · ${reqId}` }));
      const ids = executions.map(({ reqId }) => reqId);
      const press = decision('He revisado: autorizar reintentos y reiniciar', () => parts.control.retry(ids));
      questions.push(make('p', {}, interrupted(ids.length)), make('ul', {}, ...tasks), press);
    }
    recovery.replaceChildren(...questions);
    recovery.hidden = recovery.childElementCount === 0;
    if (!recovery.hidden) show();
  }

  window.addEventListener('keydown', (event) => {
    if (event.key !== 'F10' || event.shiftKey || !state.session) return;
    event.preventDefault();
    show();
  });

  return {
    notice,
    show,
    isOpen: () => dialog.open,
    contains: (node: Node) => [dialog, toast, opener].some((own) => own.contains(node)),
    follow: ({ pending, recovery: executions }: PageSnapshot) => showRecovery(pending ?? [], executions ?? []),

    addDraft(text: string): void {
      const copy = button('Copiar borrador', () => navigator.clipboard.writeText(text).catch(tell));
      drafts.append(make('textarea', { readOnly: true, value: text, ariaLabel: 'Borrador recuperado' }), copy);
      drafts.hidden = false;
    },

    begin(): void {
      dialog.hidden = false;
      opener.hidden = false;
    },

    /** Somebody has signed in again, with words that his last session could not send. */
    offerDrafts(): void {
      if (!drafts.hidden) show();
    },

    end(keepsDrafts: boolean): void {
      clearTimeout(toastTimer);
      toast.hidden = true;
      if (dialog.open) dialog.close();
      dialog.hidden = true;
      opener.hidden = true;
      recovery.replaceChildren();
      signature = '';
      if (keepsDrafts) return;
      drafts.replaceChildren(drafts.firstElementChild ?? '');
      drafts.hidden = true;
    },
  };
}

export type Tools = ReturnType<typeof createTools>;
