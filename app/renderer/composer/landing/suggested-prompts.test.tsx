/*
 * Walks through the website form as a user would: cancel it, open it again, answer three questions
 * and receive the finished prompt. The chat is left and reopened after each answer, so the test
 * also covers how answers are stored and restored.
 */
import { fireEvent, render, screen } from '@testing-library/react';
import { expect, it, vi } from 'vitest';
import { promptEditorExtensions } from '../editor/prompt-editor-extensions';
import { createPromptMarkdownConverter } from '../editor/prompt-markdown';
import { SuggestedPrompts } from './suggested-prompts';

it('asks for details about the planned website before it suggests a prompt with these details', () => {
  const onSelect = vi.fn();
  const open = () =>
    render(<SuggestedPrompts mode="new" scopeKey="shop:new-conversation" onSelect={onSelect} />);
  // Reassigned after each remount, because every render returns its own `unmount`.
  let { unmount } = open();
  const press = (name: string) => fireEvent.click(screen.getByRole('button', { name }));
  press('Build a website for my idea');
  press('Cancel');
  // The form replaced the list, so this tile is a new element that has to take the focus when it
  // appears.
  expect(document.activeElement?.textContent).toBe('Build a website for my idea');
  press('Build a website for my idea');
  for (const [answer, next] of [
    [' coaches ', 'Continue'],
    ['book', 'Continue'],
    ['prices', 'Start building'],
  ] as const) {
    // Each question starts with an empty field, even though the earlier answers are kept.
    expect(screen.getByRole<HTMLButtonElement>('button', { name: next }).disabled).toBe(true);
    fireEvent.change(screen.getByRole('textbox'), { target: { value: answer } });
    // Simulates leaving the chat. When the user returns, the answers that they had entered must still be there.
    unmount();
    ({ unmount } = open());
    expect(screen.getByRole<HTMLInputElement>('textbox').value).toBe(answer);
    press(next);
  }
  const [[prompt]] = onSelect.mock.calls as [[string]];
  expect(prompt.split('\n').slice(0, 4)).toEqual([
    'Build a working first version of this website using the following brief:',
    '- Audience: coaches',
    '- Primary goal: book',
    '- Required content: prices',
  ]);
  // Reads the prompt as the editor would, to prove that the closing instruction is a paragraph of
  // its own and not part of the last list item.
  const blocks = createPromptMarkdownConverter(promptEditorExtensions).read(prompt).content ?? [];
  expect(blocks.map(({ type }) => type)).toEqual(['paragraph', 'bulletList', 'paragraph']);
  expect(JSON.stringify(blocks.at(-1))).toContain('Treat these answers as requirements.');
  expect(screen.getByRole('list', { name: 'Suggested prompts' })).toBeTruthy();
});
