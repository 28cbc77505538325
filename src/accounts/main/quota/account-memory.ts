// What turns have learnt about accounts. It outlives each turn, since a continuation starts with nothing tried.
import type { Clock } from '../../../base/clock.ts';
import { DAY, MINUTE } from '../../../base/durations.ts';
import { createAgingMap } from '../../aging-map.ts';
import { usableAccounts } from '../../listing.ts';
import type { AccountListing, ModelId, Provider } from '../../records.ts';

/** A listing gives it as a number, a credential as text. 0 and the empty text name no account. */
export type AccountId = number | string;

export interface AccountMemory {
  /** The account is spent for that model, for every turn, for ten minutes. False when nothing was named to mark. */
  anotaSaturada(provider: Provider | '', account: AccountId, model?: ModelId): boolean;
  saturadasDe(provider: Provider, model?: ModelId): Set<string>;
  /** Forgets which accounts are spent, for a turn that found none left: the next try starts at the top of the list. */
  forgetSaturation(provider: Provider, model?: ModelId): void;

  anotaModeloCuenta(provider: Provider | '', model: ModelId, account: AccountId, serves: boolean): void;
  /** Whether the account serves the model; null when that is not known. */
  modeloEnCuenta(provider: Provider, model: ModelId, account: AccountId): boolean | null;
  /** The usable accounts that are known to serve the model, or known not to. */
  cuentasDeModelo(provider: Provider, model: ModelId, listing: AccountListing | null, serves: boolean): number[];
  /** Whether some account is known to lack the model. Only Codex refuses a model by account. */
  hayCuentaSinModelo(provider: Provider, model: ModelId): boolean;
  /** "sin-modelo" when waiting will not help, because no usable account serves the model. */
  razonAgotado(provider: Provider, model: ModelId, listing: AccountListing | null): 'sin-modelo' | '';

  /** What a free choice must skip: the tried accounts, the spent ones and those that lack the model. */
  fueraDelTurno(
    provider: Provider,
    model: ModelId,
    listing: AccountListing | null,
    tried: Iterable<AccountId>,
  ): Set<string>;
}

const SATURADA_MS = 10 * MINUTE;
const MODELO_SI_MS = 30 * DAY;
/** How long a refusal holds: shorter, since the user may upgrade the account. */
const MODELO_NO_MS = DAY;

/** What holds of one account for one model. */
interface Note {
  subject: string;
  account: number;
}

const subjectOf = (provider: string, model = '') => `${provider}:${model.trim().toLowerCase()}`;
const keyOf = ({ subject, account }: Note) => `${subject}:${account}`;

const noteOf = (provider: string, model: ModelId | undefined, account: AccountId): Note => ({
  subject: subjectOf(provider, model),
  account: Number(account),
});

function about<Kept extends Note>(notes: Kept[], provider: Provider, model?: ModelId): Kept[] {
  const wanted = subjectOf(provider, model);
  return notes.filter(({ subject }) => subject === wanted);
}

export function createAccountMemory(clock: Clock): AccountMemory {
  const _cuentasSaturadas = createAgingMap<Note>(clock, () => SATURADA_MS);
  const _modeloEnCuenta = createAgingMap<Note & { ok: boolean }>(clock, ({ ok }) => (ok ? MODELO_SI_MS : MODELO_NO_MS));

  function saturadasDe(provider: Provider, model?: ModelId): Set<string> {
    return new Set(about(_cuentasSaturadas.values(), provider, model).map(({ account }) => String(account)));
  }

  function modeloEnCuenta(provider: Provider, model: ModelId, account: AccountId): boolean | null {
    return _modeloEnCuenta.get(keyOf(noteOf(provider, model, account)))?.ok ?? null;
  }

  function cuentasDeModelo(provider: Provider, model: ModelId, listing: AccountListing | null, serves: boolean) {
    const usable = usableAccounts(listing, provider).map(({ id }) => id);
    return usable.filter((id) => modeloEnCuenta(provider, model, id) === serves);
  }

  return {
    saturadasDe,
    modeloEnCuenta,
    cuentasDeModelo,

    anotaSaturada(provider, account, model) {
      const note = noteOf(provider, model, account);
      if (!provider || !note.account) return false;
      _cuentasSaturadas.set(keyOf(note), note);
      return true;
    },

    forgetSaturation(provider, model) {
      for (const note of about(_cuentasSaturadas.values(), provider, model)) _cuentasSaturadas.delete(keyOf(note));
    },

    anotaModeloCuenta(provider, model, account, serves) {
      const note = noteOf(provider, model, account);
      if (provider && model.trim() && note.account > 0) _modeloEnCuenta.set(keyOf(note), { ...note, ok: serves });
    },

    hayCuentaSinModelo(provider, model) {
      return provider === 'codex' && about(_modeloEnCuenta.values(), provider, model).some(({ ok }) => !ok);
    },

    razonAgotado(provider, model, listing) {
      const lacking = cuentasDeModelo(provider, model, listing, false).length;
      return lacking > 0 && lacking === usableAccounts(listing, provider).length ? 'sin-modelo' : '';
    },

    fueraDelTurno(provider, model, listing, tried) {
      const lacking = cuentasDeModelo(provider, model, listing, false);
      return new Set([...tried, ...saturadasDe(provider, model), ...lacking].map(String));
    },
  };
}
