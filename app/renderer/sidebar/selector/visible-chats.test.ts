/*
 * Checks which new chat is returned, when the chats count as unavailable, and what the recents
 * area contains. All cases start from an open project 'p' with two loaded, empty lists and
 * override single facts, so a row in a table names just what differs. The functions are called
 * directly with these objects, without rendering a component.
 */
import { expect, it } from 'vitest';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import { emptySectionState } from '../data/section-pages';
import type { SidebarSectionState } from '../sidebar-state';
import {
  areChatsUnavailable,
  type ChatLists,
  getChatBeingCreated,
  getRecentsContent,
} from './visible-chats';

/**
 * Rows get only the fields given here, hence the cast to Conversation[]. All belong to project
 * 'p', the one that is open by default.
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
/**
 * Called without IDs, it stands for a list that was read and turned out to be empty, which differs
 * from one that hasn't been read.
 */
const loaded = (...ids: string[]) => section({ hasLoadedConversations: true }, ...ids);
const failed = (...ids: string[]) => section({ error: 'Not now' }, ...ids);
/**
 * Replaces whole sections: { recent: failed() } leaves the pinned list loaded and empty.
 */
const lists = (facts: Partial<ChatLists>): ChatLists => ({
  activeProjectId: 'p',
  isLoadingProjects: false,
  pinned: loaded(),
  recent: loaded(),
  optimisticChat: null,
  ...facts,
});
/**
 * Has the project and conversation IDs that the cases compare: 'p' matches the default project,
 * and loaded('c') puts the same chat into a list.
 */
const started = { id: 'draft:1', conversationId: 'c', projectId: 'p', title: 'Mend' };

it.each([
  ['returns a new chat in its own project', {}, true],
  ['returns nothing in another project', { activeProjectId: 'other' }, false],
  ['returns nothing if the recent chats contain the new one', { recent: loaded('c') }, false],
  ['returns nothing if the pinned chats contain the new one', { pinned: loaded('c') }, false],
])('getChatBeingCreated %s', (_, facts, isShown) => {
  // Compares only whether a chat came back, since the tables hold a boolean for each case.
  const shown = getChatBeingCreated(lists({ ...facts, optimisticChat: started }));
  expect(shown !== null).toBe(isShown);
});

it.each<[string, Partial<ChatLists>, boolean]>([
  ['returns true if both lists failed', { pinned: failed(), recent: failed() }, true],
  ['returns true if one list failed and the other is empty', { pinned: failed() }, true],
  ['returns false if the other list has chats', { pinned: failed(), recent: loaded('c') }, false],
  [
    'returns false while the other list is loading',
    { pinned: failed(), recent: section({ isLoading: true }) },
    false,
  ],
  [
    'returns false while a chat is being created',
    { pinned: failed(), optimisticChat: started },
    false,
  ],
  ['returns false without an error', {}, false],
])('areChatsUnavailable %s', (_, facts, isUnavailable) => {
  // The case with a loading list has one error and no rows, just like the one that returns true;
  // it differs only in that the second list hasn't settled.
  expect(areChatsUnavailable(lists(facts))).toBe(isUnavailable);
});

it.each<[Partial<ChatLists>, ReturnType<typeof getRecentsContent>]>([
  [{ activeProjectId: null, isLoadingProjects: true }, 'nothing'],
  [{ activeProjectId: null }, 'no-project'],
  [{ recent: section({ isLoading: true }) }, 'loading'],
  [{ recent: section({ isLoading: true }), optimisticChat: started }, 'rows'],
  [{ recent: failed() }, 'nothing'],
  [{ recent: failed('c') }, 'rows'],
  [{}, 'no-chats'],
  [{ recent: section({ hasLoadedConversations: true, nextCursor: 'n' }) }, 'rows'],
])('getRecentsContent, for %j, returns %s', (facts, view) => {
  // The last case has no conversations but a cursor, and must give 'rows' and not 'no-chats',
  // because further pages may hold some. Likewise, an error without rows gives 'nothing', so a
  // failed read is never reported as an empty project.
  expect(getRecentsContent(lists(facts))).toBe(view);
});
