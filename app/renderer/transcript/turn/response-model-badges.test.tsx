/*
 * Renders the badges from tool calls that first pass through codingAgentsOfTurn, so finding the
 * agents and showing them are checked together.
 */
import { cleanup, render, screen } from '@testing-library/react';
import { afterEach, expect, it } from 'vitest';
import { codingAgentsOfTurn } from './find-coding-agents';
import { ResponseModelBadges } from './response-model-badges';
import { createTimelineBlock, createTraceGroup, toolCall } from './tool-call-fixture';

// Needed because `screen` searches the whole document, including what an earlier test left there.
afterEach(cleanup);

const codex = toolCall('Ask Codex', { icon_kind: 'codex' });
const paid = { executor: 'codex', credential_source: 'api_key' } as const;
/**
 * Puts the calls into a single group of one trace block.
 */
const turnOf = (...calls: (typeof codex)[]) =>
  codingAgentsOfTurn([
    createTimelineBlock('assistant_trace', { groups: [createTraceGroup('g', calls)] }),
  ]);

// Codex is called three times but gets one badge, placed first because it was called first. Its
// credentials come from the third of the four calls, the only Codex call here that is given any.
// Claude has an executor but no source, hence "Auth unknown".
it('a response shows one badge for each coding agent, with the credentials that the agent used', () => {
  const claude = toolCall('x', { credential_provenance: { executor: 'claude' } });
  const uses = turnOf(codex, claude, { ...codex, credential_provenance: paid }, codex);
  const autoModel = { label: 'Opus', provider: 'anthropic', effort: 'xhigh' };
  render(<ResponseModelBadges autoModel={autoModel} codingAgents={uses} />);
  expect(screen.getAllByRole('button').map((badge) => badge.getAttribute('aria-label'))).toEqual([
    'Opus. Chosen by Auto · Reasoning: Extra high',
    'Codex · API key. This turn used Codex with your OpenAI API key',
    'Claude · Auth unknown. This turn used Claude, but the authentication method could not be determined',
  ]);
});

// Without agents and an automatic model, even the surrounding group is absent.
it('a response shows no badge for a coding agent that was called only from within another tool', () => {
  const { container } = render(
    <ResponseModelBadges codingAgents={turnOf({ ...codex, row_level: 'inner' })} />,
  );
  expect(container.innerHTML).toBe('');
});
