// The ways in for what the user does. Whoever lost control meanwhile changes nothing: that is asked on arrival, before
// the input is written down, and once more right before it acts.
import type { IncomingMessage } from 'node:http';
import { attempt } from '../../../base/answer.ts';
import { type Fields, recordOf, textOf } from '../../../base/json.ts';
import { sha256Hex } from '../../../base/main/hash.ts';
import { MiB } from '../../../base/sizes.ts';
import { COMMAND_BYTES_MAX, validateCommand } from '../../protocol/commands.ts';
import type { WebCommand } from '../../records.ts';
import type { GatewayHost, Guard, HostAnswer, InputSteps, Journal } from '../ports.ts';
import type { Control, Tab } from './control.ts';
import { asConflict, CalledOff, HttpFailure, refuse } from './failure.ts';
import { readBytes, readJson } from './requests.ts';

const SMALL_BODY = 16_384;
const UPLOAD_MAX = 64 * MiB;
const NAME_LENGTH_MAX = 255;
const TYPE_LENGTH_MAX = 100;
const TOO_LARGE = 'Archivo demasiado grande';

const header = ({ headers }: IncomingMessage, name: string) => textOf(headers[`x-zuv-${name}`]);

export function tabOf(request: IncomingMessage, token: string, client: unknown): Tab {
  return { token, client: textOf(client), fence: header(request, 'fence') };
}

interface Parts {
  host: GatewayHost;
  journal: Journal;
  control: Control;
  /** The view, to whoever watches. */
  show(): Promise<void>;
}

export function createInputs({ host, journal, control, show }: Parts) {
  const guardFor =
    (tab: Tab): Guard =>
    () => {
      try {
        control.lease(tab);
      } catch (failure) {
        throw failure instanceof HttpFailure ? new CalledOff(failure.status, failure.message) : failure;
      }
    };

  /** The two halves of every input, with control asked for around them. */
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

  const withNext = (answer: HostAnswer, client: string) => ({ ...answer, next: journal.next(client) });

  return {
    /** One input, or all that the user did in one go. Then fewer results than inputs mean that the next is refused. */
    async command(request: IncomingMessage, token: string): Promise<HostAnswer> {
      const { client, command, commands } = await readJson(request, COMMAND_BYTES_MAX, 'Invalid command');
      const tab = tabOf(request, token, client);
      const guard = guardFor(tab);
      guard();
      const sent = attempt(() => (Array.isArray(commands) ? commands : [command]).map(validateCommand));
      const [first] = sent ?? [];
      if (!sent || !first) return refuse(400, 'Invalid command');
      control.extend();
      const acting = {
        ...steps(guard, host.validateTarget, (input) => host.dispatch(input, guard)),
        async save() {
          // What the user has done is to be seen at once, and saving would hold that up.
          await show();
          return host.save();
        },
      };
      const answer = commands
        ? { results: await journal.executeAll(tab.client, sent, acting).catch(asConflict) }
        : { result: await journal.execute(tab.client, first, acting).catch(asConflict) };
      return withNext({ ok: true, ...answer }, tab.client);
    },

    async native(request: IncomingMessage, token: string): Promise<{ answer: HostAnswer; isListing: boolean }> {
      const body = await readJson(request, SMALL_BODY, 'Invalid request');
      const tab = tabOf(request, token, body.client);
      const guard = guardFor(tab);
      guard();
      if (body.action === 'list') return { answer: await host.native(body), isListing: true };
      const { operation, action } = operationOf(body);
      const answer = await journal
        .executeOperation(
          tab.client,
          operation,
          steps(
            guard,
            () => host.validateNative(action, operation),
            () => host.native(action, guard),
          ),
        )
        .catch(asConflict);
      return { answer: withNext(answer, tab.client), isListing: false };
    },

    async upload(request: IncomingMessage, token: string): Promise<HostAnswer> {
      const tab = tabOf(request, token, header(request, 'client'));
      const guard = guardFor(tab);
      guard();
      const decode = (name: string) => attempt(() => decodeURIComponent(header(request, name)));
      const [name, context, node] = [decode('filename'), decode('context'), header(request, 'node')];
      if (name === undefined || context === undefined) return refuse(400, 'Invalid upload metadata');
      const isNamed = name !== '' && name.length <= NAME_LENGTH_MAX && !/[/\\\0]/.test(name);
      if (!isNamed || !/^n\d+$/.test(node)) refuse(400, 'Invalid upload target');
      const bytes = await readBytes(request, UPLOAD_MAX, TOO_LARGE);
      control.requireSession(token);
      const type = (header(request, 'mime') || 'application/octet-stream').slice(0, TYPE_LENGTH_MAX);
      const target = { name, context, node, type };
      const operation: WebCommand = {
        id: header(request, 'id'),
        seq: Number(header(request, 'seq')),
        epoch: header(request, 'epoch'),
        context,
        node: 'n0',
        event: 'upload',
        data: { name, node, type, sha256: sha256Hex(bytes), bytes: bytes.length },
      };
      const answer = await journal
        .executeOperation(
          tab.client,
          operation,
          steps(
            guard,
            () => host.validateUpload(target),
            () => host.upload({ ...target, bytes }, guard),
          ),
        )
        .catch(asConflict);
      return withNext(answer, tab.client);
    },

    async viewport(request: IncomingMessage, token: string): Promise<HostAnswer> {
      const { client, width, height } = await readJson(request, SMALL_BODY, 'Invalid request');
      control.lease(tabOf(request, token, client));
      const isSize = (value: unknown): value is number => Number.isInteger(value) && (value as number) >= 100;
      if (!isSize(width) || !isSize(height)) return refuse(400, 'Invalid viewport');
      return host.viewport({ width, height });
    },
  };
}

/** A dialog has an id of its own, beside that of the operation which answers it. */
function operationOf(body: Fields): { operation: WebCommand; action: HostAnswer } {
  const { client: _, id, operationId, seq, epoch, context = '', ...rest } = body;
  const action = id ? { ...rest, id } : rest;
  const operation = { id: operationId ?? id, seq, epoch, context, node: 'n0', event: 'native', data: action };
  return { operation: recordOf(operation) as unknown as WebCommand, action };
}
