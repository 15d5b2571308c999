/*
 * Runs the personas page against a client whose methods are replaced by spies, so no test needs a
 * service. Each test renders the page, works it through visible labels and roles, and checks both
 * what is shown and what the client was sent. The setup gives defaults that single tests replace
 * before rendering.
 */
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { AgentsPage } from './agents-page';
import { personasClient, type ReviewerPersona } from './personas-client';
import { emptyPersonaForm } from './personas-store';

/**
 * Builds a built-in, unchangeable persona by default; `changes` is spread last, so it wins over
 * every default.
 */
const persona = (id: string, changes: Partial<ReviewerPersona> = {}): ReviewerPersona => ({
  ...emptyPersonaForm,
  example_feedback: [{ issue: 'Slow', suggestion: 'Faster' }],
  id,
  name: `Persona ${id}`,
  perspective: 'Asks why.',
  source: 'builtin',
  enabled: true,
  is_mutable: false,
  cloned_from: '',
  ...changes,
});
const press = (name: string) => fireEvent.click(screen.getByRole('button', { name }));

beforeEach(() => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  vi.spyOn(personasClient, 'listPersonas').mockResolvedValue([persona('a')]);
  // Echoes the submitted form as the saved persona, so what the page shows after saving depends on
  // what it sent.
  vi.spyOn(personasClient, 'updatePersona').mockImplementation(async (id, form) =>
    persona(id, { ...form, source: 'cloned', is_mutable: true }),
  );
});
afterEach(cleanup);

it("opens a cloned persona in the editor, and keeps the fields that the form doesn't show", async () => {
  // `owns` has no field in the form, so it reaches the update below only if the page carries it
  // over from the clone.
  const clone = persona('b', { source: 'cloned', is_mutable: true, owns: ['Billing'] });
  vi.spyOn(personasClient, 'clonePersona').mockResolvedValue(clone);
  render(<AgentsPage />);
  fireEvent.click(await screen.findByText('Persona a'));
  expect(screen.queryByRole('button', { name: 'Delete' })).toBeNull();
  expect(screen.queryByRole('button', { name: 'Edit' })).toBeNull();
  press('Clone');

  await screen.findByText('Edit: Persona b');
  const field = screen.getByLabelText<HTMLInputElement>('Add focus areas');
  // The second entry is a duplicate: it stays in the field, and the saved list holds it once.
  for (const area of ['Cost', 'Cost']) {
    fireEvent.change(field, { target: { value: area } });
    fireEvent.keyDown(field, { key: 'Enter' });
  }
  expect(field.value).toBe('Cost');
  press('Save');
  await screen.findByRole('article', { name: 'Persona b' });
  expect(personasClient.updatePersona).toHaveBeenCalledWith(
    'b',
    expect.objectContaining({
      focus_areas: ['Cost'],
      owns: ['Billing'],
      example_feedback: [{ issue: 'Slow', suggestion: 'Faster' }],
    }),
  );
});

it('rejects a new persona without a name, and keeps the form when creating it fails', async () => {
  const create = vi
    .spyOn(personasClient, 'createPersona')
    .mockRejectedValue(new Error('Too many.'));
  render(<AgentsPage />);
  fireEvent.click(await screen.findByRole('button', { name: 'New Persona' }));
  fireEvent.change(screen.getByLabelText('Perspective *'), { target: { value: 'Why?' } });
  press('Save');
  // Read without waiting, because the form is refused before any request is made.
  expect(screen.getByRole('alert').textContent).toBe('Name and perspective are required');
  expect(create).not.toHaveBeenCalled();
  fireEvent.change(screen.getByLabelText('Name *'), { target: { value: 'Ada' } });
  press('Save');
  expect(await screen.findByText('Too many.')).toBeTruthy();
  expect(screen.getByLabelText<HTMLInputElement>('Name *').value).toBe('Ada');
});

it('keeps a persona open that was selected while another one was being saved', async () => {
  const own = persona('b', { source: 'custom', is_mutable: true });
  vi.spyOn(personasClient, 'listPersonas').mockResolvedValue([persona('a'), own]);
  // The promise below puts its `resolve` here as soon as it is created, so the save stays pending
  // until the test calls `answer`.
  let answer = (_saved: ReviewerPersona) => {};
  vi.spyOn(personasClient, 'updatePersona').mockReturnValue(
    new Promise((resolve) => {
      answer = resolve;
    }),
  );
  render(<AgentsPage />);
  fireEvent.click(await screen.findByText('Persona b'));
  press('Edit');
  press('Save');
  // Selects another persona while the save is still pending.
  fireEvent.click(screen.getByText('Persona a'));
  answer({ ...own, name: 'Saved' });
  // The new name shows that the answer has been processed; only then does it mean something that
  // persona a is still open.
  await screen.findByText('Saved');
  // `getByRole` throws if there is no match, so this line is itself the check.
  screen.getByRole('article', { name: 'Persona a' });
});

it('shows an error instead of an empty list if the personas could not be loaded', async () => {
  vi.spyOn(personasClient, 'listPersonas').mockRejectedValue(new Error('Away'));
  render(<AgentsPage />);
  await screen.findByText('Failed to load personas');
  // An empty list after a failure would wrongly suggest that the filter hides everything.
  expect(screen.queryByText('No personas match the filter.')).toBeNull();
});
