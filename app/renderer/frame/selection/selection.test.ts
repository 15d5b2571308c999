import { describe, expect, it } from 'vitest';
import type { Project } from '../../services/cloud/projects/project';
import { parseAppRoute } from '../../services/navigation/app-route';
import {
  followRoute,
  leaveConversation,
  loseProject,
  openConversation,
  openPage,
  openProject,
  openProjectConversation,
  reconcileProjects,
  returnToChat,
  returnToProject,
  type Selection,
  type SelectionStep,
  takeCreatedConversation,
} from './selection';

const project = (id: string): Project => ({
  id,
  name: id,
  shareable: true,
  project_origin: 'new',
  foundation_exception: null,
});
const [a, b] = [project('a'), project('b')];

const inChat: Selection = {
  page: 'home',
  inviteToken: null,
  conversationId: 'c1',
  sessionKey: 'conversation:c1',
  project: a,
};
const inDraft: Selection = { ...inChat, conversationId: null, sessionKey: 'draft:a:1' };
const inSettings: Selection = { ...inChat, page: 'settings' };

/** Page, project, chat, page key (without what is random), and the new address. */
function show({ selection, route }: SelectionStep): string {
  const { page, project: selected, conversationId, sessionKey } = selection;
  const key = sessionKey.replace(/^(draft:[^:]*):.*-.*/, '$1:new');
  return [page, selected?.id, conversationId, key, route].map((part) => part ?? '–').join(' ');
}

describe('where a step leads', () => {
  it.each<[string, SelectionStep, string]>([
    ['another chat', openConversation(inSettings, 'c2'), 'home a c2 conversation:c2 /chat/c2'],
    ['a project', openProject(inChat, b), 'home b – draft:b:new /'],
    ['no project', openProject(inChat, null), 'home – – draft:no-project:new /'],
    [
      'its last chat',
      openProjectConversation(inChat, b, 'c3'),
      'home b c3 conversation:c3 /chat/c3',
    ],
    ['a page', openPage(inChat, 'agents'), 'agents a c1 conversation:c1 /agents'],
    ['back to the chat', returnToChat(inSettings), 'home a c1 conversation:c1 /chat/c1'],
    [
      'a draft with its id',
      takeCreatedConversation(inDraft, 'c2', 'draft:a:1'),
      'home a c2 draft:a:1 /chat/c2',
    ],
    [
      'the same under the settings',
      takeCreatedConversation({ ...inDraft, page: 'settings' }, 'c2', 'draft:a:1'),
      'settings a c2 draft:a:1 –',
    ],
    [
      'nowhere, when the draft was left',
      takeCreatedConversation(inChat, 'c2', 'draft:a:1'),
      'home a c1 conversation:c1 –',
    ],
    ['out of the chat', leaveConversation(inChat, 'c1'), 'home a – draft:a:new /'],
    [
      'the same under the settings',
      leaveConversation(inSettings, 'c1'),
      'settings a – draft:a:new –',
    ],
    ['nowhere, out of another', leaveConversation(inChat, 'c2'), 'home a c1 conversation:c1 –'],
    ['no project any more', loseProject(inChat, 'a'), 'home – c1 conversation:c1 –'],
    ['the same project', loseProject(inChat, 'b'), 'home a c1 conversation:c1 –'],
    [
      'back to a project that could not be removed',
      returnToProject({ ...inDraft, project: null }, a),
      'home a – draft:a:new –',
    ],
    ['nowhere, from another one', returnToProject(inChat, b), 'home a c1 conversation:c1 –'],
  ])('%s', (_, step, expected) => expect(show(step)).toBe(expected));
});

describe('following the address', () => {
  it.each([
    ['the settings keep the chat', inChat, '/settings', 'settings a c1 conversation:c1'],
    ['the agents close it', inChat, '/agents', 'agents a – draft:a:new'],
    ['a new chat', inChat, '/', 'home a – draft:a:new'],
    ['a draft stays', inDraft, '/', 'home a – draft:a:1'],
    [
      'a draft has got its id',
      { ...inDraft, conversationId: 'c2' },
      '/chat/c2',
      'home a c2 draft:a:1',
    ],
    ['another chat', inDraft, '/chat/c2', 'home a c2 conversation:c2'],
    ['an invitation', inChat, '/invite/t', 'invite a – draft:a:new'],
  ])('%s', (_, selection, path, expected) => {
    const followed = followRoute(selection, parseAppRoute(path));
    expect(show({ selection: followed })).toBe(`${expected} –`);
    expect(followRoute(followed, parseAppRoute(path))).toEqual(followed);
  });
});

describe('the list of projects', () => {
  const own = { id: 'a', isCollaborator: false };
  it.each([
    ['still has the selected one', inChat, [b, a], own, 'home a c1 conversation:c1 –'],
    ['has another', inChat, [b], own, 'home b c1 conversation:c1 –'],
    ['has another, in a draft', inDraft, [b], null, 'home b – draft:b:new –'],
    ['is empty', inChat, [], own, 'home – – draft:no-project:new /'],
    ['is empty, under the settings', inSettings, [], own, 'settings – – draft:no-project:new –'],
    [
      'never closes the chat of somebody else',
      inChat,
      [],
      { ...own, isCollaborator: true },
      'home – c1 conversation:c1 –',
    ],
    [
      'nor one without a project',
      inChat,
      [],
      { id: null, isCollaborator: false },
      'home – c1 conversation:c1 –',
    ],
  ])('%s', (_, selection, projects, open, expected) => {
    const step = reconcileProjects(selection, projects, () => projects[0] ?? null, open);
    expect(show(step)).toBe(expected);
  });
});
