/*
 * Renders three cards together (a previewable file, an unsupported one and an artifact without a
 * path) and checks their texts and what a click on each opens.
 */
import { fireEvent, render, screen } from '@testing-library/react';
import { expect, it, vi } from 'vitest';
import { InlineFileCard } from './inline-file-card';

it('opens supported files in Vostrel, and all others in another application', async () => {
  const onOpen = vi.fn();
  // The spaces around the message check that it is trimmed before it is shown.
  const onOpenWith = vi.fn().mockRejectedValue(new Error(' No such program '));
  render(
    <>
      <InlineFileCard
        artifactType="td"
        path="docs/plan.docx"
        size={1536}
        {...{ onOpen, onOpenWith }}
      />
      <InlineFileCard artifactType="x" path="a/sample.zip" {...{ onOpen, onOpenWith }} />
      <InlineFileCard artifactType="prd" title="Drafts" />
    </>,
  );
  // 1536 bytes are 1.5 × 1024. The document type comes from the path, not from `artifactType`.
  expect(screen.getByText('DOCX ∙ 1.5 KB')).toBeTruthy();
  expect(screen.getByText('PRD — Drafts')).toBeTruthy();
  fireEvent.click(screen.getByRole('button', { name: 'Open docs/plan.docx' }));
  expect(onOpen).toHaveBeenCalledOnce();
  const name = screen.getByText('plan.docx');
  fireEvent.click(name);
  expect(onOpen).toHaveBeenCalledTimes(2);
  // Selects a part of the name. The click that ends the selection must not open the file.
  document.getSelection()?.selectAllChildren(name);
  fireEvent.click(name);
  expect(onOpen).toHaveBeenCalledTimes(2);
  document.getSelection()?.removeAllRanges();

  fireEvent.click(screen.getByText('Open in file manager'));
  // Waits for the alert, because the rejected promise is handled only after the click.
  expect((await screen.findByRole('alert')).textContent).toMatch(
    /^Couldn’t open a\/sample.zip .* Details: No such program$/,
  );
  expect(onOpen).toHaveBeenCalledTimes(2);
});
