/*
 * Defines the models on offer and the shape in which a selection of one is sent and stored. Three
 * small builders fill in what the models of a provider have in common, and their parameter types
 * tie API names to the names that the AI SDK packages list. Routing filters the resulting array
 * and relies on its order, so moving an entry can change which model is chosen.
 */
import type { AnthropicLanguageModelOptions, AnthropicProvider } from '@ai-sdk/anthropic';
import type { OpenAILanguageModelResponsesOptions, OpenAIProvider } from '@ai-sdk/openai';
import type { OpenRouterSharedSettings } from '@openrouter/ai-sdk-provider';
import { z } from 'zod';
import { REHEARSAL_MODEL_ID } from '../../runtime-link';

export const modelSelectionSchema = z.object({
  provider: z.enum(['anthropic', 'openai', 'google', 'openrouter']),
  model_id: z.string().min(1).max(200),
  effort: z.string().max(50).nullish(),
});

export type ModelSelection = z.output<typeof modelSelectionSchema>;
/**
 * Narrower than the selection schema, which also accepts Google. A Google selection is therefore
 * valid but matches no catalog entry, and routing falls back to the eligible models of other
 * providers.
 */
export type ModelProvider = 'anthropic' | 'openai' | 'openrouter';

export interface CatalogModel {
  /**
   * Commands store this id as model_id, and routing compares it with the last selection. After a
   * rename, older chats no longer match their model.
   */
  id: string;
  provider: ModelProvider;
  /** The name of the model in its provider's API. */
  apiName: string;
  label: string;
  help: string;
  /**
   * Ordered from least to most effort. Empty if the model has no such setting, in which case the
   * default is null.
   */
  efforts: string[];
  defaultEffort: string | null;
  /** Whether a ChatGPT subscription includes the model. */
  codexSubscription: boolean;
  /** Whether the model picker shows the model by default. */
  shownAtFirst: boolean;
}

export const DEFAULT_MODEL = { provider: 'openai', model_id: 'openai_gpt_6_1_sol' } as const;

/** Keeps only the literals of a union type such as `'gpt-5' | (string & {})`. */
type Listed<Name> = Name extends string ? (string extends Name ? never : Name) : never;
/**
 * Without the open string member of the SDK's union, a misspelled API name becomes a type error.
 */
type OpenAiName = Listed<Parameters<OpenAIProvider['responses']>[0]>;
type ClaudeName = Listed<Parameters<AnthropicProvider['messages']>[0]>;

type Efforts<Known> = readonly NonNullable<Known>[];
/**
 * The satisfies check rejects an effort that the SDK doesn't know, while the tuple keeps its
 * literal types.
 */
const CLAUDE_EFFORTS = ['low', 'medium', 'high', 'xhigh', 'max'] as const satisfies Efforts<
  AnthropicLanguageModelOptions['effort']
>;
const GPT_6_EFFORTS = ['low', 'medium', 'high', 'xhigh', 'max'] as const satisfies Efforts<
  OpenAILanguageModelResponsesOptions['reasoningEffortUpdate']
>;
const ROUTED_EFFORTS = ['low', 'medium', 'high', 'xhigh'] as const satisfies Efforts<
  Extract<OpenRouterSharedSettings['reasoning'], { effort: unknown }>['effort']
>;

/**
 * Names that start with “gpt-6” keep all five efforts. Others lose “max”, so gpt-5.5 ends at
 * “xhigh”.
 */
const openai = (
  id: string,
  apiName: OpenAiName,
  label: string,
  help: string,
  shownAtFirst = true,
) => ({
  id,
  provider: 'openai' as const,
  apiName,
  label,
  help,
  efforts: GPT_6_EFFORTS.filter((effort) => apiName.startsWith('gpt-6') || effort !== 'max'),
  defaultEffort: 'medium',
  codexSubscription: true,
  shownAtFirst,
});

const claude = (id: string, apiName: ClaudeName, label: string, help: string) => ({
  id,
  provider: 'anthropic' as const,
  apiName,
  label,
  help,
  efforts: [...CLAUDE_EFFORTS],
  defaultEffort: 'high',
  codexSubscription: false,
  shownAtFirst: true,
});

/**
 * OpenAI names are checked against the SDK's list, but Claude names only by their prefix, because
 * they are spelled differently here: “claude-opus-5.5” instead of “claude-opus-5-5”.
 */
const routed = (
  id: string,
  apiName: `openai/${OpenAiName}` | `anthropic/claude-${string}`,
  label: string,
  help: string,
) => ({
  id,
  provider: 'openrouter' as const,
  apiName,
  label,
  help,
  efforts: [...ROUTED_EFFORTS],
  defaultEffort: 'medium',
  codexSubscription: false,
  shownAtFirst: true,
});

/**
 * The order within a provider matters: chooseModel takes the first eligible entry for work and the
 * last for a small question. For Anthropic, these are Opus and Haiku.
 */
export const MODEL_CATALOG: CatalogModel[] = [
  openai(DEFAULT_MODEL.model_id, 'gpt-6.1-sol', 'GPT-6.1 Sol', 'Strong at long coding tasks.'),
  openai(
    'openai_gpt_6_1_terra',
    'gpt-6.1-terra',
    'GPT-6.1 Terra',
    'Balances speed and thorough reasoning.',
  ),
  openai('openai_gpt_6_luna', 'gpt-6-luna', 'GPT-6 Luna', 'Fast and inexpensive.'),
  openai('openai_gpt_5_5', 'gpt-5.5', 'GPT-5.5', 'An older GPT model.', false),
  claude(
    'anthropic_claude_opus_5_5',
    'claude-opus-5-5',
    'Claude Opus 5.5',
    'Strong at demanding engineering work.',
  ),
  claude(
    'anthropic_claude_sonnet_5_5',
    'claude-sonnet-5-5',
    'Claude Sonnet 5.5',
    'Balances speed and thorough reasoning.',
  ),
  claude(
    'anthropic_claude_haiku_5_5',
    'claude-haiku-5-5',
    'Claude Haiku 5.5',
    'Fast and inexpensive.',
  ),
  routed(
    'openrouter_gpt_6_1_sol',
    'openai/gpt-6.1-sol',
    'GPT-6.1 Sol',
    'GPT-6.1 Sol, paid with OpenRouter credits.',
  ),
  routed(
    'openrouter_claude_opus_5_5',
    'anthropic/claude-opus-5.5',
    'Claude Opus 5.5',
    'Claude Opus 5.5, paid with OpenRouter credits.',
  ),
  {
    id: REHEARSAL_MODEL_ID,
    provider: 'openrouter',
    apiName: REHEARSAL_MODEL_ID,
    label: 'Rehearsal (no AI)',
    help: 'A simulated model that needs no API key. It understands only simple commands, such as “run ls”.',
    efforts: [],
    defaultEffort: null,
    codexSubscription: false,
    shownAtFirst: true,
  },
];

/**
 * Maps a catalog id to its API name, for example “openai_gpt_6_1_sol” to “gpt-6.1-sol”. Ids must
 * be unique, since a later duplicate would replace an earlier one.
 */
export const RESOLVED_MODEL_NAMES = Object.fromEntries(
  MODEL_CATALOG.map(({ id, apiName }) => [id, apiName]),
);
