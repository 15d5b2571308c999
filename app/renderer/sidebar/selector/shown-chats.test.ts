/*
 * Checks the three functions that decide what the chat lists show, using plain section objects and
 * no rendering. The helpers build a section that has loaded or failed, and a full set of lists in
 * which both sections have loaded and are empty. Each table row then changes only the facts that
 * matter to its case.
 */
import { expect, it } from 'vitest';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import { emptySectionState } from '../data/section-pages';
import type { SidebarSectionState } from '../sidebar-state';
import {
  areChatsUnavailable,
  type ChatLists,
  recentsView,
  shownOptimisticChat,
} from './shown-chats';

/**
 * The facts are spread last, so they win over the empty section and the conversations made from
 * the IDs.
 */
const section = (facts: Partial<SidebarSectionState>, ...ids: string[]): SidebarSectionState => ({
  ...emptySectionState(),
  conversations: ids.map((id) => ({
    id,
    title: id,
    project_id: 'p',
    status: 'active',
  })) as Conversation[],
  ...facts,
});
const loaded = (...ids: string[]) => section({ hasLoadedConversations: true }, ...ids);
/**
 * Can have an error and rows at once, as when a later request fails after some chats were read.
 */
const failed = (...ids: string[]) => section({ error: 'Not now' }, ...ids);
const lists = (facts: Partial<ChatLists>): ChatLists => ({
  activeProjectId: 'p',
  isLoadingProjects: false,
  pinned: loaded(),
  recent: loaded(),
  optimisticChat: null,
  ...facts,
});
/**
 * The lists are searched for conversationId, so a row with the ID 'c' counts as this chat, while
 * the draft's own ID plays no part.
 */
const started = { id: 'draft:1', conversationId: 'c', projectId: 'p', title: 'Mend' };

// In the last two cases the project matches, so it is the listed row alone that hides the chat.
it.each([
  ['in its project', {}, true],
  ['not in another one', { activeProjectId: 'other' }, false],
  ['not beside its own row', { recent: loaded('c') }, false],
  ['nor beside its pinned one', { pinned: loaded('c') }, false],
])('shows a chat that is being started %s', (_, facts, isShown) => {
  const shown = shownOptimisticChat(lists({ ...facts, optimisticChat: started }));
  expect(shown !== null).toBe(isShown);
});

// All cases have an open project. One error is enough if there are no rows, but not while the
// other list could still bring some, and not while a chat is being started.
it.each<[string, Partial<ChatLists>, boolean]>([
  ['both lists failed', { pinned: failed(), recent: failed() }, true],
  ['one failed and the other is empty', { pinned: failed() }, true],
  ['the other one has rows', { pinned: failed(), recent: loaded('c') }, false],
  [
    'the other one is still read',
    { pinned: failed(), recent: section({ isLoading: true }) },
    false,
  ],
  ['a chat is being started', { pinned: failed(), optimisticChat: started }, false],
  ['all is well', {}, false],
])('calls the chats unavailable or not: %s', (_, facts, isUnavailable) => {
  expect(areChatsUnavailable(lists(facts))).toBe(isUnavailable);
});

// The order of the checks matters here: a chat being started wins over 'loading', and rows that
// were read win over an error.
it.each<[Partial<ChatLists>, ReturnType<typeof recentsView>]>([
  [{ activeProjectId: null, isLoadingProjects: true }, 'nothing'],
  [{ activeProjectId: null }, 'no-project'],
  [{ recent: section({ isLoading: true }) }, 'loading'],
  [{ recent: section({ isLoading: true }), optimisticChat: started }, 'rows'],
  [{ recent: failed() }, 'nothing'],
  [{ recent: failed('c') }, 'rows'],
  [{}, 'no-chats'],
  // All of the first page are pinned.
  [{ recent: section({ hasLoadedConversations: true, nextCursor: 'n' }) }, 'rows'],
])('%j shows %s', (facts, view) => {
  expect(recentsView(lists(facts))).toBe(view);
});
