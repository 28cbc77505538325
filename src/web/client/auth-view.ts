// A provider's sign-in that runs on the server, for whoever sits here: its link, and the code that he types there or is
// given there.
import { authorizationLink } from '../protocol/authorization.ts';
import type { AuthAttempt } from '../records.ts';
import { button, make } from './elements.ts';
import { marksOf, textOfFailure } from './state.ts';

const CODE = 'Código de autorización';
const WITH_CODE = 'Abre el enlace, autoriza tu cuenta y pega aquí el código completo.';
const WITH_DEVICE_CODE = 'Abre el enlace e introduce el código de dispositivo.';
const WAITING = 'Esperando el enlace del proveedor…';
const CHECKING = 'Comprobando conexión…';

/** Sends what the user does. `tellsRefusal`: it is told here why the server would not take it, and nowhere else. */
type Act = (action: { action: string; id: string; code?: string }, tellsRefusal: true) => Promise<unknown>;

/** Fills `host` with one sign-in. */
export function createAuthView(host: HTMLElement, { id, title, needsCode }: AuthAttempt, action: Act) {
  const link = make('a', { target: '_blank', rel: 'noopener noreferrer', textContent: 'Abrir autorización' });
  const deviceCode = make('output');
  const field = make('input', { type: 'password', autocomplete: 'off', placeholder: CODE, ariaLabel: CODE });
  const submit = make('button', { type: 'submit', textContent: 'Completar conexión' });
  const form = make('form', { hidden: !needsCode }, field, submit);
  const alert = make('p', { role: 'alert' });
  const leave = button('Cancelar conexión', cancel);
  /** Why the server has not taken the last press. */
  let refusal = '';
  /** True while the program has a code, which it may still complain of. */
  let isChecking = false;
  let complaint = '';

  function tell(): void {
    const text = refusal || complaint || (isChecking ? CHECKING : link.hidden ? WAITING : '');
    // A screen reader says each text once.
    if (alert.textContent !== text) alert.textContent = text;
  }

  async function send(name: string, code?: string): Promise<boolean> {
    try {
      await action({ action: name, id, code }, true);
      refusal = '';
      return true;
    } catch (error) {
      refusal = marksOf(error).isTold ? '' : textOfFailure(error);
      return false;
    } finally {
      tell();
    }
  }

  async function cancel(): Promise<void> {
    // Escape asks for this, too, while the button rests.
    if (leave.disabled) return;
    leave.disabled = true;
    leave.disabled = await send('auth-cancel');
  }

  form.addEventListener('submit', async (event) => {
    event.preventDefault();
    submit.disabled = true;
    if (await send('auth-code', field.value)) {
      field.value = '';
      isChecking = true;
      tell();
    }
    submit.disabled = false;
  });

  const help = needsCode ? WITH_CODE : WITH_DEVICE_CODE;
  host.classList.add('web-auth');
  host.append(
    make('h2', { textContent: title }),
    make('p', { textContent: help }),
    link,
    deviceCode,
    form,
    alert,
    leave,
  );

  return {
    /** Does what its button does. */
    cancel,

    update({ url, pages, code, ...attempt }: AuthAttempt): void {
      const address = authorizationLink(url, pages);
      link.hidden = !address;
      if (address) link.href = address;
      else link.removeAttribute('href');
      // Somebody may just be selecting the code.
      if (deviceCode.textContent !== code) deviceCode.textContent = code;
      complaint = attempt.complaint ?? '';
      tell();
    },
  };
}
