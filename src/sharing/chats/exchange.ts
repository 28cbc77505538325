// One shared chat is compared with what the service has of it. Whatever cannot be done now is found again by the next pass.
import { numberOf } from '../../base/json.ts';
import { heard } from '../answers.ts';
import { type ReceivedChat, readChat, readTitle } from '../received.ts';
import type { Along, ChatShareRecord, OwnerContext, SharedMessage } from '../records.ts';
import { standOf } from '../stand.ts';
import { waits } from '../waits.ts';
import { bringsNews, hasNewsFor, newsIn, takenIn } from './merge.ts';
import { newcomersIn, noticeOfNewcomers, noticeOfWords } from './notices.ts';
import { alongIn, hashOf, NOTHING } from './owner-context.ts';
import type { PassPorts } from './ports.ts';
import { hasRoom, isAnswered, unansweredWith } from './room.ts';
import { slices } from './slices.ts';

const WITHDRAWN = 'ya no está compartido. Tu copia se queda como está.';
const CUT = 'trae más de lo que cabe: sus mensajes más antiguos se han quedado fuera.';
const NO_ROOM = 'trae más de lo que cabe. Escribe en él para recibirlo, o borra chats compartidos que no necesites.';
const REFUSED = 'no ha llegado entero a la otra persona: el servicio no acepta lo último';

/** Refusals that say nothing of what was sent. */
const PASSING = /^(?:http_|busy$|not_found$)/;

/** What the others have to learn of a chat beside its messages. */
interface Changes {
  title?: { here: string; sent: string };
  /** The owner's words, and what he had chosen when they were read. */
  words?: { ctx: OwnerContext; hash: string | undefined; goesAlong: Along | undefined };
}

export function createExchange(
  ports: PassPorts,
  change: (record: ChatShareRecord, fields: Partial<ChatShareRecord>) => void,
) {
  const { api, book, chats, clock, hidePaths, ownWordsOf, repaint, tell } = ports;
  /** What the service did not take, by chat, and when. It would hardly take it a moment later. */
  const refused = new Map<string, { attempt: string; at: number }>();
  const told = new Set<string>();
  /** The hash of the owner's words that went out with a share, until it is read again: the answer may have got lost. */
  const sentWords = new WeakMap<ChatShareRecord, string>();

  const nameOf = (convId: string) => `«${chats.titleOf(convId)}»`;

  function tellOnce(text: string): void {
    if (!told.has(text)) tell(text);
    told.add(text);
  }

  const isInBook = (record: ChatShareRecord) => book.all().some(([, other]) => other === record);

  function setWithdrawn(convId: string, record: ChatShareRecord, withdrawn: true | undefined): void {
    if (record.withdrawn === withdrawn) return;
    change(record, { withdrawn });
    repaint();
    if (withdrawn) tell(`${nameOf(convId)} ${WITHDRAWN}`);
  }

  /**
   * Answers a title that the others have to learn. Both titles may differ for good, because part of this one stays at home:
   * so only a change since the last exchange counts, and one that was made here holds over theirs.
   */
  async function compareTitles(convId: string, record: ChatShareRecord, theirs: string): Promise<Changes['title']> {
    const here = chats.titleOf(convId) ?? '';
    const { seenTitle = theirs, ownTitle = here } = record;
    if (here !== ownTitle) {
      const sent = await hidePaths(here);
      if (readTitle(sent) !== theirs) return { here, sent };
    } else if (theirs && theirs !== seenTitle && theirs !== here) {
      chats.followTitle(convId, theirs);
    }
    change(record, { seenTitle: theirs, ownTitle: chats.titleOf(convId) });
    return undefined;
  }

  /** Whether the user's own words are no longer those that were last compared with the service's. */
  async function hasOtherWords({ owner, goesAlong, srcFolder, ctxHash }: ChatShareRecord): Promise<boolean> {
    return Boolean(owner && goesAlong && hashOf(await ownWordsOf(srcFolder, goesAlong)) !== ctxHash);
  }

  /** Answers the owner's words that the others have to get, or to lose. */
  async function compareWords(record: ChatShareRecord, theirs: OwnerContext | null): Promise<Changes['words']> {
    const { owner, goesAlong, srcFolder, ctxHash, held: before } = record;
    if (!owner) return undefined;
    const held = alongIn(theirs);
    change(record, { held });
    const isFromHere = sentWords.get(record) === hashOf(theirs ?? NOTHING);
    sentWords.delete(record);
    if (!goesAlong) {
      // An earlier version has sent them with local paths, which are not to reach whoever comes now.
      const ctx = theirs && {
        prompt: await hidePaths(theirs.prompt),
        rules: await Promise.all(theirs.rules.map(hidePaths)),
      };
      return ctx && hashOf(ctx) !== hashOf(theirs) ? { ctx, hash: ctxHash, goesAlong } : undefined;
    }
    const own = await ownWordsOf(srcFolder, goesAlong);
    if (record.goesAlong !== goesAlong) return undefined;
    // What is gone since the last comparison, and not by this side's doing, was taken out on another computer of this
    // user. It is not to come back from here.
    const isTakenOut = (part: keyof Along) =>
      !isFromHere && ctxHash && before?.[part] && !held[part] && own[part]?.length !== 0;
    if (isTakenOut('prompt') || isTakenOut('rules')) {
      const { prompt, rules } = goesAlong;
      change(record, { goesAlong: { prompt: prompt && !isTakenOut('prompt'), rules: rules && !isTakenOut('rules') } });
      return undefined;
    }
    const hash = hashOf(own);
    // Without a prompt that can be read, they keep the one that they have.
    const ctx = { prompt: own.prompt ?? theirs?.prompt ?? '', rules: own.rules };
    if (hash !== ctxHash && hashOf(ctx) !== hashOf(theirs ?? NOTHING)) return { ctx, hash, goesAlong };
    change(record, { ctxHash: hash });
    return undefined;
  }

  async function publish(
    convId: string,
    record: ChatShareRecord,
    theirs: ReceivedChat,
    messages: SharedMessage[],
    { title, words }: Changes,
  ): Promise<void> {
    const attempt = JSON.stringify([messages.at(-1)?._mid, title, words?.ctx]);
    const last = refused.get(convId);
    if (last?.attempt === attempt && clock.monotonic() - last.at < waits.refused) return;
    // The user has chosen anew meanwhile.
    if (words && words.goesAlong !== record.goesAlong) return;
    if (words) sentWords.set(record, hashOf(words.ctx));
    const { shareId, rev } = record;
    const answer = await heard(
      api.sharePut(shareId, title?.sent ?? theirs.wholeTitle, messages, theirs.rev, words?.ctx),
    );
    if (answer.ok) {
      change(record, {
        rev: numberOf(answer.rev) || rev,
        ...(title && { seenTitle: readTitle(title.sent), ownTitle: title.here }),
        ...(words && { ctxHash: words.hash, held: alongIn(words.ctx) }),
      });
    } else if (answer.error === 'stale') {
      change(record, { rev: numberOf(answer.rev) || rev });
    } else if (!PASSING.test(answer.error)) {
      refused.set(convId, { attempt, at: clock.monotonic() });
      tellOnce(`⚠ ${nameOf(convId)} ${REFUSED} (${answer.error}).`);
    }
  }

  /**
   * Takes in what the others have said. False when the chat is at work, or there is no room for what nobody has asked
   * for.
   */
  async function takeNews(convId: string, record: ChatShareRecord, news: SharedMessage[]): Promise<boolean> {
    const { unanswered } = record;
    if (unanswered && !hasRoom(ports)) {
      tellOnce(`⚠ ${nameOf(convId)} ${NO_ROOM}`);
      return false;
    }
    const now = clock.now();
    const messages = news.map((message) => takenIn(message, now));
    if (!(await chats.takeIn(convId, messages))) return false;
    if (unanswered) change(record, { unanswered: unansweredWith(news, record) });
    tell(`Chat compartido actualizado: ${chats.titleOf(convId)}`);
    return true;
  }

  /** Exchanges messages. True when nothing is left to exchange. */
  async function compareMessages(convId: string, record: ChatShareRecord, theirs: ReceivedChat, changes: Changes) {
    const history = await chats.read(convId, theirs.messages);
    if (!history || !isInBook(record)) return false;
    if (record.unanswered && isAnswered(history)) change(record, { unanswered: undefined });
    // Before whatever the newcomer has said, and also when that finds no room.
    const newcomers = noticeOfNewcomers(record, history, clock);
    if (newcomers.length > 0 && !(await chats.takeIn(convId, newcomers))) return false;
    if (newcomers.length === 0) change(record, { newcomers: undefined });
    const news = newsIn(theirs.messages, history);
    if (news.length > 0 && !(await takeNews(convId, record, news))) return false;
    const isNewHere = hasNewsFor(theirs.messages, history);
    // Only in a chat that is used, or all that were ever shared would come to the top of the history.
    const words = isNewHere || news.length > 0 ? noticeOfWords(record, history, clock) : [];
    if (words.length > 0 && !(await chats.takeIn(convId, words))) return false;
    const hasChanged = Boolean(changes.title || changes.words);
    // What has just come in may not be on disk yet: after a kill it has to come again.
    const isDone = newcomers.length + news.length + words.length === 0;
    if (!hasChanged && !isNewHere) return isDone;
    // A turn that has begun meanwhile proves its messages on disk as they are, without new names.
    const messages = chats.isAtWork(convId) ? undefined : await chats.shareable(convId);
    if (!messages || !isInBook(record)) return false;
    if (!hasChanged && !bringsNews(messages, theirs.messages, history)) return isDone;
    await publish(convId, record, theirs, messages, changes);
    return false;
  }

  return async function exchange(convId: string, record: ChatShareRecord): Promise<void> {
    // It would have to be left as it is, after a long answer.
    if (chats.isAtWork(convId)) return;
    const mine = chats.changedAt(convId);
    const isStill =
      chats.titleOf(convId) === record.ownTitle &&
      record.settled?.mine === mine &&
      // Earlier versions did not note what the service has.
      (!record.owner || record.held) &&
      !(await hasOtherWords(record));
    const slice = slices(clock);
    const answer = await heard(api.shareGet(record.shareId, isStill ? record.settled?.theirs : undefined));
    // To take a long answer apart has cost the page some milliseconds already.
    await slice();
    if (!isInBook(record)) return;
    if (!answer.ok) {
      if (answer.error === 'not_found') setWithdrawn(convId, record, true);
      return;
    }
    record.at = clock.now();
    setWithdrawn(convId, record, undefined);
    if ('unchanged' in answer) return;
    const theirs = readChat(answer);
    const { members = record.members } = theirs;
    const newcomers = [...(record.newcomers ?? []), ...newcomersIn(record, members)];
    change(record, {
      members,
      newcomers: newcomers.length > 0 ? newcomers : undefined,
      settled: undefined,
      ...(!record.owner && { ownerCtx: theirs.ctx }),
    });
    if (theirs.isCut) tellOnce(`⚠ ${nameOf(convId)} ${CUT}`);
    const words = await compareWords(record, theirs.ctx);
    const title = await compareTitles(convId, record, theirs.title);
    const isDone = await compareMessages(convId, record, theirs, { title, words });
    if (isDone) change(record, { settled: { mine, theirs: standOf(answer) } });
  };
}
