// The ways in for what the user does. Whoever lost control meanwhile changes nothing: that is asked on arrival, before
// the input is written down, and once more right before it acts.
import type { IncomingMessage } from 'node:http';
import { attempt } from '../../../base/answer.ts';
import type { Clock } from '../../../base/clock.ts';
import { type Fields, textOf } from '../../../base/json.ts';
import { sha256Hex } from '../../../base/main/hash.ts';
import { COMMAND_BYTES_MAX, validateCommand } from '../../protocol/commands.ts';
import { UPLOAD_MAX } from '../../protocol/uploads.ts';
import type { CommandResult, WebCommand } from '../../records.ts';
import type { GatewayHost, Guard, HostAnswer, InputSteps, Journal, UploadedDocument } from '../ports.ts';
import { createArrivals } from './arrivals.ts';
import type { Control, Tab } from './control.ts';
import { asConflict, CalledOff, HttpFailure, refuse } from './failure.ts';
import { readBytes, readJson } from './requests.ts';
import type { CommandTiming } from './timings.ts';

const SMALL_BODY = 16_384;
const NAME_LENGTH_MAX = 255;
const TYPE_LENGTH_MAX = 100;
const TOO_LARGE = 'Archivo demasiado grande';

const header = ({ headers }: IncomingMessage, name: string) => textOf(headers[`x-zuv-${name}`]);

export function tabOf(request: IncomingMessage, token: string, client: unknown): Tab {
  return { token, client: textOf(client), fence: header(request, 'fence') };
}

/** What an uploaded file is called, and which field it is for. */
function uploadOf(request: IncomingMessage): Omit<UploadedDocument, 'bytes'> {
  const decode = (name: string) => attempt(() => decodeURIComponent(header(request, name)));
  const [name, context, node] = [decode('filename'), decode('context'), header(request, 'node')];
  if (name === undefined || context === undefined) return refuse(400, 'Invalid upload metadata');
  const isNamed = name !== '' && name.length <= NAME_LENGTH_MAX && !/[/\\\0]/.test(name);
  if (!isNamed || !/^n\d+$/.test(node)) refuse(400, 'Invalid upload target');
  const type = (header(request, 'mime') || 'application/octet-stream').slice(0, TYPE_LENGTH_MAX);
  return { name, context, node, type };
}

interface Parts {
  host: GatewayHost;
  journal: Journal;
  control: Control;
  clock: Clock;
  /** Sends the view to whoever watches. */
  show(): Promise<void>;
}

/** A tab that had control when its request came. */
interface Actor {
  client: string;
  /** Asks once more whether the tab has control. */
  guard: Guard;
}

export function createInputs({ host, journal, control, clock, show }: Parts) {
  const arrivals = createArrivals(clock);

  function admit(request: IncomingMessage, token: string, client: unknown): Actor {
    const tab = tabOf(request, token, client);
    function guard(): void {
      try {
        control.lease(tab);
      } catch (failure) {
        throw failure instanceof HttpFailure ? new CalledOff(failure.status, failure.message) : failure;
      }
    }
    guard();
    return { client: tab.client, guard };
  }

  /** The two halves of an input, with control asked for around them. */
  function steps<Result>(
    guard: Guard,
    validate: InputSteps<Result>['validate'],
    act: InputSteps<Result>['act'],
  ): InputSteps<Result> {
    return {
      async validate(input) {
        guard();
        await validate(input);
        guard();
      },
      act(input) {
        guard();
        return act(input);
      },
    };
  }

  async function answerOf(client: string, work: Promise<HostAnswer>): Promise<HostAnswer> {
    return { ...(await work.catch(asConflict)), next: journal.next(client) };
  }

  const operate = (
    { client, guard }: Actor,
    operation: WebCommand,
    validate: () => Promise<unknown>,
    act: () => Promise<HostAnswer>,
  ) => answerOf(client, journal.executeOperation(client, operation, steps(guard, validate, act)));

  return {
    /**
     * Does one input, or all that the user did in one go. Then fewer results than inputs mean that the next is refused.
     */
    async command(request: IncomingMessage, token: string, timing?: CommandTiming): Promise<HostAnswer> {
      const { client: sender, command, commands } = await readJson(request, COMMAND_BYTES_MAX, 'Invalid command');
      const { client, guard } = admit(request, token, sender);
      const sent = attempt(() => (Array.isArray(commands) ? commands : [command]).map(validateCommand));
      const [first] = sent ?? [];
      if (!sent || !first) return refuse(400, 'Invalid command');
      control.extend();
      timing?.accept();
      const plain: InputSteps<CommandResult> = {
        ...steps(guard, host.validateTarget, (input) => host.dispatch(input, guard)),
        async save() {
          // What the user has done is to be seen at once, and saving would hold that up.
          await show();
          return host.save();
        },
      };
      const acting = timing?.around(plain) ?? plain;
      const acted = commands
        ? journal.executeAll(client, sent, acting).then((results) => ({ ok: true, results }))
        : journal.execute(client, first, acting).then((result) => ({ ok: true, result }));
      return answerOf(client, acted);
    },

    async native(request: IncomingMessage, token: string): Promise<{ answer: HostAnswer; isListing: boolean }> {
      const body = await readJson(request, SMALL_BODY, 'Invalid request');
      const actor = admit(request, token, body.client);
      if (body.action === 'list') return { answer: await host.native(body), isListing: true };
      const { operation, action } = operationOf(body);
      const answer = await operate(
        actor,
        operation,
        () => host.validateNative(action, operation),
        () => host.native(action, actor.guard),
      );
      return { answer, isListing: false };
    },

    /**
     * Takes a piece of a file, or, with a number, the input that hands the file to the page. That may also bring it
     * whole.
     */
    async upload(request: IncomingMessage, token: string): Promise<HostAnswer> {
      const [client = '', id = '', seq, came = ''] = ['client', 'id', 'seq', 'ahead'].map((name) =>
        header(request, name),
      );
      const key = `${client}:${id}`;
      const ahead = /^\d{1,8}$/.test(came) ? Number(came) : undefined;
      const actor = seq ? admit(request, token, client) : undefined;
      const target = uploadOf(request);
      const body = await readBytes(request, UPLOAD_MAX - (ahead ?? 0), TOO_LARGE);
      control.requireSession(token);
      if (!actor) {
        // Who sends a large file hears at its first piece when nothing takes it.
        if (!ahead) await journal.observe(() => host.validateUpload(target)).catch(asConflict);
        return { ok: true, received: arrivals.add(key, ahead ?? 0, body) };
      }
      const { bytes, sha256 } =
        ahead === undefined ? { bytes: body, sha256: sha256Hex(body) } : arrivals.take(key, ahead);
      const { name, context, node, type } = target;
      const operation: WebCommand = {
        id,
        seq: Number(seq),
        epoch: header(request, 'epoch'),
        context,
        node: 'n0',
        event: 'upload',
        data: { name, node, type, sha256, bytes: bytes.length },
      };
      const answer = await operate(
        actor,
        operation,
        () => host.validateUpload(target),
        () => host.upload({ ...target, bytes }, actor.guard),
      );
      arrivals.drop(key);
      return answer;
    },

    async viewport(request: IncomingMessage, token: string): Promise<HostAnswer> {
      const { client, width, height } = await readJson(request, SMALL_BODY, 'Invalid request');
      admit(request, token, client);
      const isSize = (value: unknown): value is number => Number.isInteger(value) && (value as number) >= 100;
      if (!isSize(width) || !isSize(height)) return refuse(400, 'Invalid viewport');
      return host.viewport({ width, height });
    },
  };
}

/**
 * An answer to a dialog as the journal has it: a dialog has an id of its own, beside that of the operation which
 * answers it.
 */
function operationOf(body: Fields): { operation: WebCommand; action: HostAnswer } {
  const { client: _, id, operationId, seq, epoch, context = '', ...rest } = body;
  const action = id ? { ...rest, id } : rest;
  const operation = { id: operationId ?? id, seq, epoch, context, node: 'n0', event: 'native', data: action };
  // The journal looks at its shape.
  return { operation: operation as WebCommand, action };
}
