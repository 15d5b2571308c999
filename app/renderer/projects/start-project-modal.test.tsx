import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { StartProjectModal } from './start-project-modal';

afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
});

it("keeps to the account's choice also when GitHub has not answered yet", async () => {
  const githubIntegration = {
    status: () => new Promise(() => {}),
    sourceStatus: async () => ({ success: true, status: { sourceProvider: 'github' } }),
  };
  vi.stubGlobal('DesktopBridge', { githubIntegration });
  const onCreate = vi.fn(async () => null);
  render(<StartProjectModal open onCancel={() => {}} onCreate={onCreate} />);
  screen.getByText('Checking online…');
  fireEvent.change(screen.getByRole('textbox'), { target: { value: 'Shop' } });
  await act(async () => screen.getByRole('button', { name: 'Create Project' }).click());
  await vi.waitFor(() => expect(onCreate).toHaveBeenCalledWith('Shop', 'github'));
});
