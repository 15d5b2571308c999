/*
 * Declares two tools that only affect what the user sees: one shows a plan, the other offers
 * prompts to send next. The zod schemas set the limits and defaults, and each `run` passes its
 * steps to the turn's `timeline` and returns a short text for the agent. Nothing is kept here
 * between calls, so a plan has to arrive complete each time.
 */
import { z } from 'zod';
import { type AgentTool, defineTool } from './agent-tool';

/**
 * Trimming comes before the length checks, so a text of blanks counts as empty and is refused.
 */
const words = (longest: number) => z.string().trim().min(1).max(longest);

export const PLAN_TOOL = 'update_plan';

/** The tools with which an agent shows its plan, and suggests next steps to the user. */
export const planningTools: AgentTool[] = [
  defineTool({
    name: PLAN_TOOL,
    worksInFolder: false,
    description:
      'Show the user your plan for work with several steps. Update it whenever a step begins or ends. Pass all steps each time.',
    input: z.object({
      summary: z.string().trim().max(200).default('').describe('State the goal of the plan.'),
      steps: z
        .array(
          z.object({
            content: words(300),
            status: z.enum(['pending', 'in_progress', 'completed']).default('pending'),
          }),
        )
        .min(1)
        .max(50),
    }),
    view: () => ({ verb: 'Update', target: 'the plan' }),
    async run({ summary, steps }, { timeline }) {
      timeline.plan(steps, summary);
      // Steps in progress don't count: one completed, one in progress and two pending give “1 of 4
      // done”.
      const done = steps.filter(({ status }) => status === 'completed').length;
      return { text: 'The plan is shown to the user.', summary: `${done} of ${steps.length} done` };
    },
  }),
  defineTool({
    name: 'suggest_next_steps',
    worksInFolder: false,
    description:
      'At the end of your work, suggest up to four prompts for the user to send next, but only if they follow from your work.',
    input: z.object({
      steps: z
        .array(
          z.object({
            label: words(60).describe('Short text for the button.'),
            prompt: words(2_000).describe('Text of the prompt.'),
          }),
        )
        .min(1)
        .max(4),
    }),
    view: () => ({ verb: 'Suggest', target: 'next steps' }),
    async run({ steps }, { timeline }) {
      timeline.suggest(steps);
      return { text: 'The user sees the suggestions below your answer.' };
    },
  }),
];
