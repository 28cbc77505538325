// The one way by which chats that were not made here get into the list: those of the first load, of a damaged file, of
// another program that wrote it or left a copy beside it, and those that an earlier run could not save.
import { attemptAsync, codeOf, messageOf } from '../../base/answer.ts';
import { pacing } from '../../base/main/pace.ts';
import { clearConvMove, rebaseText, rootIsThere } from '../../workspaces/main/index.ts';
import { isChat } from '../merge.ts';
import { olderOf } from '../merge-chats.ts';
import { foldTwins, joinWith } from '../merge-lists.ts';
import type { Conversation } from '../records.ts';
import { sameValue } from '../same-value.ts';
import type { Changes } from './changes.ts';
import type { ConflictCopy } from './conflict-copies.ts';
import type { StoreParts } from './parts.ts';
import { FileChanged, type FoundList } from './store-file.ts';

/** Thrown when the drive of the file is not there, which others tell the user. Nothing is wrong with the file. */
export class RootAway extends Error {}

/** Whether this is a chat as the file holds them. Other programs keep conversations under such names, too. */
const isStoredChat = (value: unknown): value is Conversation => isChat(value) && Array.isArray(value.messages);

const byId = (chats: readonly Conversation[]) => new Map(chats.map((chat) => [chat.id, chat]));

export function createTakeIn(parts: StoreParts, changes: Changes) {
  const { context, state, file, copies, unsaved, deleted, versions, notices } = parts;
  const { clock } = context.services;
  let isUnsavedTold = false;

  /** Reads a text with its paths rebased. Only what comes from before the move of the data root can hold old ones. */
  function parseMoved(text: string): unknown {
    const moved = rebaseText(text);
    if (moved !== text) state.rebaseUnwritten = true;
    return JSON.parse(moved);
  }

  /** Tells the page what has changed: it still has the versions before. */
  function tellPage(before: readonly Conversation[]): void {
    if (!state.indexSent) return;
    const now = byId(state.convFull);
    const replaced = before.filter((chat) => !sameValue(now.get(chat.id), chat));
    if (replaced.length === 0 && now.size === before.length) return;
    const changed = replaced.filter(({ id, messages }) => now.has(id) && !sameValue(now.get(id)?.messages, messages));
    for (const chat of changed) if (!state.outdated.has(chat.id)) state.outdated.set(chat.id, chat);
    notices.merged(
      state,
      before,
      changed.map(({ id }) => id),
    );
  }

  async function join(theirs: Conversation[], base: readonly Conversation[]): Promise<void> {
    const { isDeleted } = deleted;
    const list = joinWith({ theirs, base: byId(base), isDeleted, isOutdated: versions.isOutdated });
    const pause = pacing(clock);
    for (const chat of state.convFull) {
      list.prepare(chat);
      await pause();
    }
    const before = state.convFull;
    changes.join(list.join);
    tellPage(before);
  }

  /**
   * What the list and another one came from, as far as these two and the file can tell. `older` decides for each chat that
   * both have.
   */
  async function commonBase(theirs: readonly Conversation[], older = olderOf): Promise<Conversation[]> {
    const pause = pacing(clock);
    const held = new Set(file.heldChats());
    const ours = byId(state.convFull);
    const base: Conversation[] = [];
    for (const chat of theirs) {
      const own = ours.get(chat.id);
      const before = held.has(chat) ? chat : own && older(own, chat);
      if (before) base.push(before);
      await pause();
    }
    return base;
  }

  function noteStrays({ items }: FoundList): void {
    const known = new Set(state.strays.map((stray) => JSON.stringify(stray)));
    const strays = items.map(({ value }) => value).filter((value) => !isChat(value));
    state.strays = [...state.strays, ...strays.filter((stray) => !known.has(JSON.stringify(stray)))];
  }

  /** Whether the list holds anything that the file lacks. */
  function isAhead(): boolean {
    const held = byId(file.heldChats());
    const isNew = (chat: Conversation) => !sameValue(chat, held.get(chat.id));
    return state.convFull.length !== held.size || state.convFull.some(isNew) || deleted.isUnwritten();
  }

  async function takeInFile(): Promise<void> {
    const isFirst = !state._convCargado;
    const found = await file.readList({ pause: pacing(clock), parse: isFirst ? parseMoved : JSON.parse });
    deleted.takeIn();
    const theirs = foldTwins(found?.items.map(({ value }) => value).filter(isChat) ?? []);
    if (found) {
      await join(theirs, isFirst ? await commonBase(theirs) : file.chats());
      noteStrays(found);
      versions.follow(file.chats(), theirs);
    }
    file.takenIn(found);
    if (!found?.isPartial) state.isPartial = false;
    else if (isFirst) state.isPartial = true;
    if (found?.isPartial) (isFirst ? notices.damaged : notices.replaced)();
    state._convCargado = true;

    // What can be mended without a loss is mended at once. Else the damaged file stays for as long as nothing is new.
    const isMended = found?.isDamaged && !found.isPartial;
    if (isMended || state.rebaseUnwritten || isAhead()) state.unwritten = true;
    if (isFirst && !state.rebaseUnwritten && !copies.isWaiting()) clearConvMove(context);
  }

  async function takeInCopy(copy: ConflictCopy): Promise<void> {
    if (copy.hasDeletions) {
      const deletions = deleted.readFrom(copy.path);
      if (!deletions?.size) return;
      deleted.join(deletions);
      await join([], []);
      copies.noteJoined(copy, 'merged');
      return;
    }
    const found = await file.readList({ pause: pacing(clock), parse: parseMoved }, copy.path);
    const theirs = foldTwins(found?.items.map(({ value }) => value).filter(isStoredChat) ?? []);
    if (!found || theirs.length === 0 || (found.isPartial && copies.mayStillArrive(copy))) return;
    await join(theirs, await commonBase(theirs));
    if (found.isPartial) copies.noteJoined(copy, 'unread');
    else copies.noteJoined(copy, theirs.some(deleted.isDeleted) ? 'older' : 'merged');
  }

  /** Takes in what sync clients have left beside the file. None of it is in the way of the file itself. */
  async function takeInCopies(): Promise<void> {
    const found = await copies.find();
    for (const copy of found) {
      try {
        await takeInCopy(copy);
      } catch (failure) {
        if (failure instanceof FileChanged) continue;
        context.logError(`the chats in ${copy.path}, which the next start tries again: ${messageOf(failure)}`);
      }
      copies.noteSeen(copy);
    }
    if (found.length === 0) return;
    // The load has left it to the copies, whose paths follow a move too.
    if (!state.indexSent && !state.rebaseUnwritten && !copies.isWaiting()) clearConvMove(context);
    if (isAhead()) state.unwritten = true;
    else await copies.setAside();
  }

  /**
   * Logs that the chats in the profile could not be taken in. They are tried again with the next look, and nothing
   * replaces them until then.
   */
  function noteUnsaved(failure: unknown): void {
    if (!isUnsavedTold) context.logError(`the chats of the last run that wait in the profile: ${messageOf(failure)}`);
    isUnsavedTold = true;
  }

  async function takeInUnsaved(): Promise<void> {
    const left = await unsaved.takeIn(pacing(clock), parseMoved);
    if (!left) return;
    deleted.join(left.deletions);
    const ids = new Set(left.chats.map(({ id }) => id));
    // Behind the chats that are there, where they would have been saved.
    const chats = foldTwins(left.chats);
    // They are what the file was to hold, so they count as the newer ones.
    const base = await commonBase(chats, (own, chat) => olderOf(chat, own));
    await join([...state.convFull.filter(({ id }) => !ids.has(id)), ...chats], base);
    state.unwritten = true;
  }

  /** Takes in what others have written. Rejects when the file cannot be read, which then must stay as it is. */
  return async function takeIn(): Promise<void> {
    if (!unsaved.isTakenIn()) await takeInUnsaved().catch(noteUnsaved);
    try {
      if (!rootIsThere(context)) throw new RootAway();
      if (await file.hasChanged()) await takeInFile();
      await attemptAsync(takeInCopies);
      state.isUnread = false;
      notices.readable();
    } catch (failure) {
      if (!state._convCargado) state.isPartial = true;
      if (failure instanceof FileChanged) throw failure;
      state.isUnread = true;
      if (!(failure instanceof RootAway)) notices.unreadable(codeOf(failure) ?? messageOf(failure));
      throw failure;
    }
  };
}

export type TakeIn = ReturnType<typeof createTakeIn>;
