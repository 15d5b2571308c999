/*
 * Checks that a failed rename leaves its title as a draft in the field, and that a later
 * successful rename removes the draft.
 */
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { cleanup, render, screen } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import { createServiceResponse, stubCloudService } from '../../services/cloud/service-fixture';
import { ChatTitleField } from './chat-title-field';
import { renameConversation } from './conversation-metadata';

const chat: Conversation = { id: 'c1', title: 'Old', project_id: 'p1', status: 'active' };

afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
});

it('the title field initially contains a title that could not be saved, unless another title was saved later', async () => {
  const client = new QueryClient();
  // Mounts a new field for each reading, because the initial value is what counts. The value is
  // read before `cleanup`, which removes the field so that the next query finds a single textbox.
  const titleInField = () => {
    render(
      <QueryClientProvider client={client}>
        <ChatTitleField
          conversation={chat}
          label="Rename chat"
          onRename={vi.fn()}
          onEnd={vi.fn()}
        />
      </QueryClientProvider>,
    );
    const { value } = screen.getByRole<HTMLInputElement>('textbox');
    cleanup();
    return value;
  };

  stubCloudService(() => createServiceResponse({ detail: 'Too busy' }, 503));
  await expect(renameConversation(client, chat, 'Totals of the year')).rejects.toThrow();
  expect(titleInField()).toBe('Totals of the year');

  stubCloudService(() => ({ ...chat, title: 'Totals' }));
  await renameConversation(client, chat, 'Totals');
  // The `chat` passed to the field is unchanged, so without a draft the field shows its old title.
  expect(titleInField()).toBe('Old');
});
