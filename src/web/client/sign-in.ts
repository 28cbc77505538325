// The one form that is not the server's page.
import { syncVisibility } from './connection.ts';
import { make } from './elements.ts';
import type { Parts } from './parts.ts';
import { checkGeneration, marksOf, textOfFailure } from './state.ts';

/**
 * Tears the connection down, then replaces all that the host shows with a fresh form. `message` is
 * what its alert says at first.
 */
export function showSignIn(parts: Parts, message = '', keepsDrafts = false): void {
  const { state, host } = parts;
  parts.connection.teardown(keepsDrafts);
  // Classes and styles left on these two would otherwise apply to the form as well.
  for (const element of [document.body, document.documentElement]) {
    for (const name of ['class', 'style']) element.removeAttribute(name);
  }
  syncVisibility();

  const login = make('input', { type: 'text', autocomplete: 'username', placeholder: 'usuario', ariaLabel: 'usuario' });
  const password = make('input', {
    type: 'password',
    autocomplete: 'current-password',
    placeholder: 'contraseña',
    ariaLabel: 'contraseña',
  });
  const error = make('p', { role: 'alert', textContent: message });
  const enter = make('button', { type: 'submit', textContent: 'Entrar' });
  const form = make(
    'form',
    { className: 'web-login-card' },
    make('h1', { textContent: 'Telvano' }),
    login,
    password,
    enter,
    error,
  );
  let isBusy = false;

  function setBusy(busy: boolean): void {
    isBusy = busy;
    enter.classList.toggle('disabled', busy);
    // Only marked as disabled, so the button keeps its focus and can still submit. What holds back
    // a second request is `isBusy`.
    enter.ariaDisabled = busy ? 'true' : null;
    enter.textContent = busy ? 'Entrando…' : 'Entrar';
  }

  async function signIn(): Promise<void> {
    if (isBusy) return;
    // Blanks around the name are dropped, but those in a password count.
    if (!login.value.trim() || !password.value) {
      error.textContent = 'Escribe usuario y contraseña.';
      return;
    }
    setBusy(true);
    error.textContent = '';
    // Taken before the request, so that an answer arriving after the session has changed does not
    // connect.
    const { generation } = state;
    try {
      const given = { login: login.value.trim(), password: password.value };
      await parts.request('/login', given);
      checkGeneration(state, generation, 'La sesión cambió durante la conexión');
      // Cleared once accepted, before connecting. After a refusal it stays and is selected, so
      // that typing replaces it.
      password.value = '';
      // The user is here, though another tab may have control, or the lease of his last session still run.
      await parts.connection.connect(true);
    } catch (failure) {
      // A stale failure concerns a generation that is over, so the form shows nothing of it;
      // `finally` still frees the button.
      if (marksOf(failure).isStale) return;
      error.textContent = textOfFailure(failure);
      password.select();
    } finally {
      setBusy(false);
    }
  }

  form.addEventListener('submit', (event) => {
    // Otherwise the browser would send the form itself and leave the page.
    event.preventDefault();
    void signIn();
  });
  host.replaceChildren(make('div', { className: 'web-login' }, form));
  parts.tools.notice('Inicia sesión');
  // A slow browser may come to this only when somebody already types his password.
  setTimeout(() => form.contains(document.activeElement) || login.focus(), 30);
}
