/*
 * Checks, with one table row per situation, which key, project and folder
 * identifyChatForBuiltInBrowser derives from a surface and a conversation.
 */
import { expect, it } from 'vitest';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import type { ProjectSurface } from '../../services/placement/project-surface';
import { identifyChatForBuiltInBrowser } from './browser-place';

const here = { projectId: 'shop', projectPath: '/shop', scopeKey: '/shop' };
/**
 * The remote ID alone rules out a folder, so the rows that use this surface expect a null path
 * even where the project ID is kept.
 */
const elsewhere = { ...here, remoteConversationId: 'c' };
const connected = { status: 'connected' };

// The last three columns are the expected key, project ID and path. Without a conversation ID, the
// key is built from the project ID, or from scopeKey if there is no project, as in 'draft:shop'
// and 'draft:none'.
it.each<[string, object, string | null, object | null, string, string | null, string | null]>([
  ['a new chat', here, null, null, 'draft:shop', 'shop', '/shop'],
  ['a new chat without a project', { scopeKey: 'none' }, null, null, 'draft:none', null, null],
  ['a chat here', here, 'c', { host_runtime: connected }, 'c', 'shop', '/shop'],
  ['a chat on another computer of the user', elsewhere, 'c', {}, 'c', null, null],
  [
    'a chat in the cloud',
    elsewhere,
    'c',
    { host_runtime: { location: 'cloud' } },
    'c',
    'shop',
    null,
  ],
  [
    'a chat on somebody else’s computer',
    elsewhere,
    'c',
    { access_role: 'collaborator', host_runtime: connected },
    'c',
    'shop',
    null,
  ],
  [
    'a chat whose computer is offline',
    elsewhere,
    'c',
    { access_role: 'collaborator' },
    'c',
    null,
    null,
  ],
])(
  'identifies the browser of %s',
  (_what, surface, id, chat, conversationKey, projectId, projectPath) => {
    expect(
      identifyChatForBuiltInBrowser(surface as ProjectSurface, id, chat as Conversation | null),
    ).toEqual({
      conversationKey,
      projectId,
      projectPath,
    });
  },
);
