/*
 * Tests the UI library control with a fake apiFetch, so that the code for loading and saving the
 * policy runs against made-up responses. The first test queues single responses in the order in
 * which they are used; the second sets a lasting one. The last test has a project ID of its own,
 * so an answer stored for "p" doesn't affect it.
 */
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { fireEvent, render, screen, waitFor } from '@testing-library/react';
import { expect, it, vi } from 'vitest';
import type { UserTranscriptRow } from '../../conversation/rows/transcript-row';
import type { Project } from '../../services/cloud/projects/project';
import { UiLibraryControl } from './ui-library-control';

/**
 * Vitest moves vi.mock above the imports, so the function that its factory uses must be hoisted,
 * too.
 */
const fetchApi = vi.hoisted(() => vi.fn());
// Only apiFetch is replaced. The module's other exports stay real, including jsonRequest, which
// builds the body checked below.
vi.mock('../../services/session/api-fetch', async (original) => ({
  ...(await original<object>()),
  apiFetch: fetchApi,
}));

const prompt = (messageId: string) =>
  ({
    type: 'user',
    rowId: messageId,
    messageId,
    content: `Use Vue, says ${messageId}`,
  }) as UserTranscriptRow;
const answer = (body: unknown, status = 200) => new Response(JSON.stringify(body), { status });
const control = (...messages: UserTranscriptRow[]) => (
  <UiLibraryControl projectId="p" project={null} messages={messages} busy={false} />
);

it('saves the chosen UI library, and keeps the dialog open if saving fails', async () => {
  fetchApi.mockResolvedValueOnce(answer({ can_change: true, foundation_exception: null }));
  const client = new QueryClient();
  const wrapper = ({ children }: { children: React.ReactNode }) => (
    <QueryClientProvider client={client}>{children}</QueryClientProvider>
  );
  const view = render(control(), { wrapper });
  // Without a prompt the query is disabled, so the queued response stays unused until m1 arrives.
  expect(fetchApi).not.toHaveBeenCalled();
  view.rerender(control(prompt('m1')));
  fireEvent.click(await screen.findByRole('button', { name: 'UI library: shadcn' }));
  // A newer prompt arrives while the dialog is open. The choice must still be saved for m1, as the
  // last assertion checks.
  view.rerender(control(prompt('m1'), prompt('m2')));

  fetchApi.mockResolvedValueOnce(answer({ detail: 'Not now.' }, 500));
  // The spaces must be trimmed: the request is expected to contain "Vue".
  fireEvent.change(screen.getByLabelText('Library or stack'), { target: { value: ' Vue ' } });
  const confirm = () => fireEvent.click(screen.getByRole('button', { name: 'Confirm choice' }));
  confirm();
  expect(await screen.findByText('Not now.')).toBeTruthy();

  fetchApi.mockResolvedValueOnce(answer({ requested_library_or_stack: 'Vue' }));
  confirm();
  await waitFor(() => expect(screen.getByText('UI library: Vue')).toBeTruthy());
  const [path, request] = fetchApi.mock.calls.at(-1) ?? [];
  expect(path).toBe('/projects/p/foundation-exception');
  expect(JSON.parse(request.body)).toMatchObject({
    source_user_message_id: 'm1',
    requested_library_or_stack: 'Vue',
  });
});

it('avoids a layout shift if the button for choosing a UI library turns out to be unavailable', async () => {
  fetchApi.mockResolvedValue(answer({ can_change: false, foundation_exception: null }));
  const client = new QueryClient();
  const show = () => {
    // Drops the cached policy, so that the second rendering can know of the refusal only from the
    // window's storage.
    client.clear();
    const { container, unmount } = render(
      <QueryClientProvider client={client}>{control(prompt('m1'))}</QueryClientProvider>,
    );
    return { place: () => container.querySelector('.ui-library')?.textContent, unmount };
  };
  const first = show();
  // An empty string means that the placeholder is there; undefined, as expected at the end, means
  // that there is no element.
  expect(first.place()).toBe('');
  await waitFor(() => expect(client.isFetching()).toBe(0));
  // The refusal has arrived, but the space stays reserved until the control is mounted again.
  expect(first.place()).toBe('');
  first.unmount();
  expect(show().place()).toBeUndefined();
});

it('leaves no space for the UI library button in an imported project', () => {
  const { container } = render(
    <QueryClientProvider client={new QueryClient()}>
      <UiLibraryControl
        projectId="imported"
        project={{ project_origin: 'imported' } as Project}
        messages={[prompt('m1')]}
        busy={false}
      />
    </QueryClientProvider>,
  );
  expect(container.querySelector('.ui-library')).toBeNull();
});
