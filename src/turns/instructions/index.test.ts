/*
 * Checks the texts that agents are sent, in four set-ups of the application. The block for each
 * mode builds its texts once and compares the composed strings, the lengths and the middle of the
 * manual. Directive forms are cut out of the finished texts, filled in by `filledIn` and handed to
 * the real readers, so a form that its reader no longer understands fails here. The tests after
 * that block pin single words, paths and examples, mostly on the desktop texts.
 */
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { openLoops, storedLoop } from '../../../test/loops.ts';
import { decodeBase64Text } from '../../base/base64.ts';
import { addCardDirective } from '../../cards/directives/index.ts';
import { createLoopDirectives } from '../../loops/directives.ts';
import { chainDirectives } from '../../outcome/chain.ts';
import { type AgentWorld, createAgentDirectives } from '../../outcome/directives/index.ts';
import { reportedProgress } from '../../outcome/progress-reports.ts';
import type { ReplyTurn } from '../../outcome/reply-outcome.ts';
import { visible } from '../../outcome/visible.ts';
import { PLAN_LARGO } from '../../plans/index.ts';
import { canonicalProductText } from '../../ui/product-text.ts';
import { administratorCommand } from '../../vault/page/administrator-command.ts';
import { credentialDirectives } from '../../vault/page/credentials.ts';
import { systemPrompt } from '../main/direct/system-prompt.ts';
import { KANBAN_ADD, LOOP_CREATE, LOOP_UPDATE } from './forms.ts';
import { consultScriptOf, type InstructionOptions, type InstructionTexts, instructionTexts } from './index.ts';

/**
 * `desktop` and `linux` carry the same flags; only `isMac`, which `textsOf` works out from the
 * name, tells them apart. `local` sets both flags, and there ZUV_LOCAL wins: its manual gets the
 * section for the owner's Mac and not the connector's.
 */
const MODES = {
  desktop: { ZUV_LOCAL: false, ZUV_ENGINE_RELAY: false },
  linux: { ZUV_LOCAL: false, ZUV_ENGINE_RELAY: false },
  local: { ZUV_LOCAL: true, ZUV_ENGINE_RELAY: true },
  relay: { ZUV_LOCAL: false, ZUV_ENGINE_RELAY: true },
};
type Mode = keyof typeof MODES;

const SCRIPT = '/Applications/Telvano.app/Contents/Resources/web/app/mac3/review-ask.sh';

/**
 * The given options are spread last, so a test can replace any default, as the one without a
 * website does. The script path is passed in every mode, although only `local` may use it; the
 * desktop texts must still name the server's script.
 */
const textsOf = (mode: Mode, options?: Partial<InstructionOptions>) =>
  instructionTexts({
    modes: MODES[mode],
    isMac: mode === 'desktop' || mode === 'local',
    consultScript: SCRIPT,
    website: 'https://shop.example',
    accountsPage: 'panel.example/modelos',
    ...options,
  });

/**
 * Lengths in UTF-16 units, with a tenth of tolerance: 5550 for ZUV_HONESTY lets about 6105 pass.
 * The manual and the whole system string differ by mode, so their budgets stand in the table of
 * `describe.each`. Both Mac texts are built in every mode, used or not, and so can be measured in
 * all four.
 */
const BUDGETS = {
  ZUV_MINIMAL: 1400,
  ZUV_NUNCA_BLOQUEAR: 1400,
  ZUV_TERMINAR_EL_TRABAJO: 1100,
  ZUV_REVISIONES: 900,
  ZUV_DISPONIBILIDAD: 2300,
  ZUV_TARJETA_HECHA: 400,
  ZUV_TAREAS_LARGAS: 500,
  ZUV_MANAGER: 1900,
  ZUV_HONESTY: 5550,
  MAC3_LOCAL_TXT: 1900,
  MAC_CONECTOR_TXT: 4700,
  ZUV_IDENTITY: 350,
  ZUV_SECURITY: 2500,
  ZUV_PONYTAIL: 1400,
  ZUV_CAVEMAN: 1400,
  ZUV_FORMATO: 950,
  ZUV_TCC: 330,
};

/** Every directive form in a text, as it is written there. */
const formsIn = (text: string) => text.match(/@@ZUV:\w[^@]*@@/g) ?? [];
const nameOf = (form: string) => /@@ZUV:(\w+)/.exec(form)?.[1] ?? '';

/** What a model makes of a form when it follows the manual's notation. */
const filledIn = (form: string) =>
  form
    .replace(/<BASE64 \{(.*)\}>/, (_, keys: string) => {
      // Each key gets a value, optional or not, and a list of allowed values is dropped:
      // `"title","priority":"low|med"?` becomes `"title":"ñ","priority":"ñ"`. The ñ takes two
      // bytes in UTF-8, so a reader that took each byte for a character would not get it back.
      const json = `{${keys.replace(/("\w+")(:"[^"]+")?\??/g, '$1:"ñ"')}}`;
      return Buffer.from(json).toString('base64');
    })
    .replace(':N@@', ':3@@')
    .replace('<done>/<total>', '40/300')
    .replace(/<card id>|cardId/, 'k1a2')
    .replace(/<ISO[^>]*>/, '2031-05-04T09:00:00+02:00')
    .replace(/[<>]/g, '');

describe.each([
  { mode: 'desktop', manual: 9550, whole: 30_000 },
  { mode: 'linux', manual: 8500, whole: 28_500 },
  { mode: 'local', manual: 10_200, whole: 30_850 },
  { mode: 'relay', manual: 13_050, whole: 33_000 },
] as const)('$mode', ({ mode, manual, whole }) => {
  const texts = textsOf(mode);

  test('each system string is its texts, whole, in order and one blank apart', () => {
    // The order is written out here a second time, apart from `systemString`. The texts go in raw,
    // while the code passes most of them through `canonicalProductText`, so equality also demands
    // that this function leaves them unchanged. The flow text ends with a blank of its own, which
    // is trimmed because `join` adds one.
    const around = (role: string) =>
      [
        texts.ZUV_MINIMAL,
        texts.ZUV_NUNCA_BLOQUEAR,
        texts.ZUV_TERMINAR_EL_TRABAJO,
        texts.ZUV_REVISIONES,
        texts.ZUV_DISPONIBILIDAD,
        texts.ZUV_TARJETA_HECHA,
        role,
        texts.ZUV_HONESTY,
        ...(mode === 'local' ? [texts.MAC3_FLUJOS_TXT.trim()] : []),
        texts.ZUV_CONTROL,
        texts.ZUV_IDENTITY,
        texts.ZUV_SECURITY,
        texts.ZUV_PONYTAIL,
        texts.ZUV_CAVEMAN,
        texts.ZUV_FORMATO,
      ].join(' ');
    expect(texts.ZUV_CLI_SYSTEM).toBe(around(texts.ZUV_TAREAS_LARGAS));
    expect(texts.ZUV_MANAGER_SYSTEM).toBe(around(texts.ZUV_MANAGER));
    // The manager's role is added because the first string holds ZUV_TAREAS_LARGAS in its place.
    // Two blanks in a row would betray an empty text that was joined like a full one.
    expect(texts.ZUV_CLI_SYSTEM + texts.ZUV_MANAGER).not.toMatch(/\s\s/);
    // Only the shell command inside MAC3_LOCAL_TXT needs line breaks, so that text is taken out
    // first. In the modes whose manual lacks it, the replacement finds nothing and the whole
    // string is checked.
    expect(texts.ZUV_CLI_SYSTEM.replace(texts.MAC3_LOCAL_TXT, '')).not.toContain('\n');
    // A second build must give the same texts: anything that varied between calls, such as a clock
    // time or a counter, would make saved threads unusable.
    expect(textsOf(mode)).toEqual(texts);
  });

  test('no text is over its budget by more than a tenth', () => {
    const budgets = Object.entries({ ...BUDGETS, ZUV_CONTROL: manual, ZUV_CLI_SYSTEM: whole });
    // Names, budgets and lengths are kept together, so that a failure shows which text grew and by
    // how much.
    const off = budgets
      .map(([name, budget]) => ({ name, budget, length: texts[name as keyof InstructionTexts].length }))
      .filter(({ budget, length }) => length > budget * 1.1);
    expect(off).toEqual([]);
  });

  test('the manual has the middle section of this mode and no other', () => {
    expect({
      desktop: texts.ZUV_CONTROL.includes('@@ZUV:privileged_run:'),
      linux: texts.ZUV_CONTROL.includes('"sudo -n"'),
      local: texts.ZUV_CONTROL.includes(texts.MAC3_LOCAL_TXT),
      relay: texts.ZUV_CONTROL.includes(texts.MAC_CONECTOR_TXT),
    }).toEqual({ desktop: false, linux: false, local: false, relay: false, [mode]: true });
  });

  test('scheduling a card is promised only where a server carries it out', () => {
    expect(texts.ZUV_CONTROL.includes('Europe/Madrid')).toBe(MODES[mode].ZUV_ENGINE_RELAY);
    expect(texts.ZUV_CONTROL.includes('not available here')).toBe(!MODES[mode].ZUV_ENGINE_RELAY);
    // Both forms of the directive are taught in every mode, so the forms alone do not show whether
    // a time can be kept; the two sentences checked above do.
    expect(formsIn(texts.ZUV_CONTROL).filter((form) => nameOf(form) === 'kanban_play')).toHaveLength(2);
  });

  test('every form that is taught is read as a directive, and hidden from the user', () => {
    for (const form of formsIn(texts.ZUV_CLI_SYSTEM)) {
      const name = nameOf(form);
      const reply = `Hecho.\n${filledIn(form)}`;
      expect(visible(reply), form).toBe('Hecho.');
      // Three kinds of form are judged in three ways. A progress report has its own reader. For
      // the card directives that end or start work, only the filled-in id in its brackets is
      // checked here. Each of the others must give exactly one entry, under the form's own name.
      if (name === 'progreso') expect(reportedProgress(reply)).toBe(true);
      else if (/^kanban_(done|play)$/.test(name)) expect(reply).toContain(`@@ZUV:${name}:[k1a2]`);
      else expect(chainDirectives(reply), form).toEqual([{ kind: name, identity: expect.not.stringMatching('raw:') }]);
    }
  });
});

test('every agent is told where its user reads', () => {
  const texts = textsOf('desktop');
  // The first two strings come from `systemString`, the third from `systemPrompt`, which composes
  // its own from the same texts. A sentence moved into a text that one of these roads leaves out
  // would fail here.
  for (const system of [texts.ZUV_CLI_SYSTEM, texts.ZUV_MANAGER_SYSTEM, systemPrompt(texts, '/home/ana', '')]) {
    expect(system).toContain('all that the user has to read into your last message');
  }
});

test('an agent without a Mac is taught nothing of one', () => {
  const { ZUV_MANAGER_SYSTEM, ZUV_CLI_SYSTEM, ZUV_TCC } = textsOf('linux');
  // ZUV_TCC is added by hand, as it is in neither system string. The connector's text is left out
  // on purpose: it is built on Linux too, but does not enter the manual there.
  expect(ZUV_MANAGER_SYSTEM + ZUV_CLI_SYSTEM + ZUV_TCC).not.toMatch(/\bMac\b|macOS|AppleScript|open -g/);
});

test('a directive reads each key that its forms teach', async () => {
  // The stored loop bears the value that `filledIn` writes into every key, so a filled-in
  // loop_update names a loop that exists.
  const { list } = await openLoops({ stored: [storedLoop({ id: 'ñ', name: 'ñ' })] });
  const nothing = {} as never;
  const directives = [
    ...createAgentDirectives({ hasPlace: () => true, manager() {} } as unknown as AgentWorld).agents,
    ...credentialDirectives(nothing, () => {}),
    ...createLoopDirectives({ list, scopeOf: () => null }),
    administratorCommand(nothing),
    addCardDirective(() => nothing),
  ];
  const read = new Set<string>();
  const parse = JSON.parse;
  // Parsed objects are wrapped so that each key read by name is noted. Reporting no keys of its
  // own is allowed to a proxy here, because what JSON.parse makes is extensible and its properties
  // are configurable.
  const noting = {
    get(fields: object, key: string) {
      read.add(key);
      return Reflect.get(fields, key);
    },
    // A directive's identity is made of all keys, whoever reads them.
    ownKeys: () => [],
  };
  // The spy starts only after the loops have been opened, so nothing read from their store is
  // noted. A proxy can wrap only an object, which suits the filled-in forms: each holds one.
  const parsing = vi.spyOn(JSON, 'parse').mockImplementation((text) => new Proxy(parse(text), noting));
  // JSON is shared by the whole process, so the real function has to come back even when an
  // expectation below fails.
  onTestFinished(() => parsing.mockRestore());

  // Added by hand for what the forms for all lack: `gate` in both loop directives, `stopWhen` in
  // the update, and the list of priorities for the manager.
  const ofOneSubject = [KANBAN_ADD.forManager, LOOP_CREATE.forLoopAgent, LOOP_UPDATE.forLoopAgent];
  const taught = [...formsIn(textsOf('desktop').ZUV_CONTROL), ...ofOneSubject];
  for (const form of taught.filter((one) => one.includes('BASE64'))) {
    const written = filledIn(form);
    const turn = { host: {}, actions: [], owns: () => true } as unknown as ReplyTurn;
    // Without this, a key read for an earlier form would count for the present one and hide a
    // reader that ignores it.
    read.clear();
    // Every directive gets the line and picks out what is its own, so the test needs no table of
    // which one belongs to which form.
    for (const { run } of directives) await run(written, turn);
    // Only a quoted run of word characters counts as a key. The value "none|low|med|high|urgent"
    // holds bars and is passed over, so it is not demanded as a key.
    const keys = Array.from(form.matchAll(/"(\w+)"/g), ([, key = '']) => key);
    expect([...read], form).toEqual(expect.arrayContaining(keys));
  }
});

test('the example of a directive holds the JSON that stands before it', () => {
  const { ZUV_CONTROL } = textsOf('desktop');
  // If the sentence around the example is reworded, nothing matches and `json` stays undefined;
  // the first expectation then fails, instead of an empty text being compared.
  const [, json, encoded = ''] = /(\{\S+\}) makes the line @@ZUV:\w+:([^@]+)@@/.exec(ZUV_CONTROL) ?? [];
  expect(json).toBeDefined();
  expect(decodeBase64Text(encoded)).toBe(json);
});

test.each<[keyof InstructionTexts, string[]]>([
  ['ZUV_MINIMAL', ['Telvano']],
  ['ZUV_NUNCA_BLOQUEAR', ['"INCOMPLETE"']],
  ['ZUV_DISPONIBILIDAD', [' /var/lib/zuv-engine/tools/review-ask.sh ', '".log"', '"model:"', '"note:"']],
  ['ZUV_DISPONIBILIDAD', ['gpt, grok, opus, fable, sonnet, meta, glm or qwen', 'panel.example/modelos']],
  ['ZUV_TARJETA_HECHA', ['@@ZUV:kanban_done:[<card id>]@@']],
  ['ZUV_TAREAS_LARGAS', ['@@ZUV:progreso:<done>/<total>|<title>|<where you are>@@']],
  ['ZUV_MANAGER', ['"WORKSPACES MAP"']],
  ['ZUV_CONTROL', ['@@ZUV:open_panels:N@@', '@@ZUV:close_panel@@', '"prompt"', '"unattended"', '"auto"', 'open -g']],
  ['ZUV_CONTROL', ['"Planificado"', '"En proceso"', '"Para revisar"', '"Completado"', '"low"', '"med"', '"urgent"']],
  ['ZUV_CLI_SYSTEM', ['"ZUV"', '"soy Telvano"', 'PROMPT.md', 'https://shop.example']],
  ['ZUV_PRINCIPLES', ['"stop ponytail"', '"ponytail:"', '"stop caveman"', '"normal mode"']],
  ['MAC3_LOCAL_TXT', ["run directly ON the owner's Mac", '(-128)']],
])('%s holds the tokens that others rely on: %j', (name, tokens) => {
  // Desktop serves for all rows, even for MAC3_LOCAL_TXT, which is built in every mode. The blanks
  // around the script path in its row demand that it stands there unquoted and as a word of its
  // own.
  const text = textsOf('desktop')[name];
  expect(tokens.filter((token) => !text.includes(token))).toEqual([]);
});

test('the order whose next chunk is promised is one that the application goes on with', () => {
  // The order is taken from the text that agents read, not repeated here, so a new example that
  // the plan cannot count fails.
  const [, order] = /the order counts the work \("([^"]+)"\)/.exec(textsOf('desktop').ZUV_TAREAS_LARGAS) ?? [];
  expect(PLAN_LARGO.objetivoContable(order)).toEqual({ total: 2000 });
});

test('without a website, no address and no empty brackets are left', () => {
  expect(textsOf('desktop', { website: '' }).ZUV_SECURITY).not.toMatch(/\(\)|https?:/);
});

test('nothing that is true only on the Mac survives the removal of its two texts', () => {
  const texts = textsOf('local');
  expect(texts.ZUV_DISPONIBILIDAD).toContain(` '${SCRIPT}' `);
  const rest = [texts.MAC3_LOCAL_TXT, texts.ZUV_DISPONIBILIDAD].reduce(
    (text, piece) => text.replaceAll(canonicalProductText(piece), ' '),
    texts.ZUV_CLI_SYSTEM,
  );
  expect(rest).not.toMatch(/review-ask\.sh|run directly ON the owner's Mac|osascript/i);
});

test('the consult script lies beside the built application', () => {
  // The script is looked for beside the given folder, not inside it: under `web` when the flag is
  // true, under `web-server` when it is false.
  expect(consultScriptOf('/Applications/Telvano.app/Contents/Resources/app', true)).toBe(SCRIPT);
  expect(consultScriptOf('/src/telvano/dist', false)).toBe('/src/telvano/web-server/app/mac3/review-ask.sh');
});
