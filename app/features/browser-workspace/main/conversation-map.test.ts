import { expect, it } from 'vitest';
import { BrowserWorkspaceConversationMap } from './conversation-map';

const HOUR_MS = 60 * 60 * 1000;
const hoursAgo = (hours: number) => new Date(Date.now() - hours * HOUR_MS).toISOString();

it('cleanUp forgets chats that weren’t used for 30 days or have no browser workspace', () => {
  const chats = new BrowserWorkspaceConversationMap();
  chats.hydrate(
    { old: 'w', recent: 'w', timeless: 'w', strange: 'w', lost: 'gone' },
    { old: hoursAgo(720.01), recent: hoursAgo(719), strange: 'yesterday', lost: hoursAgo(1) },
  );
  chats.cleanUp((workspaceId) => workspaceId === 'w');
  expect(chats.chatsOf('w')).toEqual(['recent', 'timeless', 'strange']);
  expect(chats.get('lost')).toBeNull();
});

it('cleanUp forgets the browser workspaces of all but the 500 most recently used chats', () => {
  const chats = new BrowserWorkspaceConversationMap();
  const ids = Array.from({ length: 501 }, (_, index) => `c${index}`);
  const times = Object.fromEntries(ids.map((id, index) => [id, hoursAgo(index === 7 ? 600 : 1)]));
  chats.hydrate({ ...Object.fromEntries(ids.map((id) => [id, 'w'])), timeless: 'w' }, times);
  chats.cleanUp(() => true);
  expect(chats.chatsOf('w')).toHaveLength(500);
  expect([chats.get('c7'), chats.get('timeless')]).toEqual([null, null]);
});
