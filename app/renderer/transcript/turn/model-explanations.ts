/*
 * Builds the wording that tells the user which agent or automatically chosen model worked on a
 * turn and how access was paid for. The agent texts start from the tables of names and labels;
 * credentialExplanation picks a sentence by credential source, and codingAgentExplanation decides
 * whether that much is known at all. Nothing here keeps state, so the results depend only on the
 * arguments.
 */
import type { CodingAgentKind, CredentialSource } from '../../conversation/rows/timeline-block';
import { effortLabel } from '../../services/cloud/credentials/effort-label';
import type { CredentialProvenance } from './find-coding-agents';

/** Texts that explain which model or coding agent worked in a turn, and whose credentials paid for it. */

interface AgentWords {
  /**
   * The two credential phrases are placed after "your" in a sentence, so they have no article.
   */
  name: string;
  subscription: string;
  apiKey: string;
}

/**
 * The Record type makes the compiler demand an entry for each agent kind, so lookups need no
 * fallback.
 */
const AGENTS: Readonly<Record<CodingAgentKind, AgentWords>> = {
  claude: { name: 'Claude', subscription: 'Claude subscription', apiKey: 'Anthropic API key' },
  codex: { name: 'Codex', subscription: 'ChatGPT subscription', apiKey: 'OpenAI API key' },
};

export const getCodingAgentName = (agent: CodingAgentKind): string => AGENTS[agent].name;

/**
 * The key type includes undefined so that an absent source can be looked up directly and ends in
 * the fallback label.
 */
const SOURCES = new Map<CredentialSource | undefined, string>([
  ['managed', 'Vostrel credits'],
  ['subscription', 'Subscription'],
  ['api_key', 'API key'],
]);

export const credentialSourceLabel = ({ credential_source }: CredentialProvenance): string =>
  SOURCES.get(credential_source) ?? 'Auth unknown';

function credentialExplanation(agent: CodingAgentKind, source?: CredentialSource): string {
  const { name, subscription, apiKey } = AGENTS[agent];
  switch (source) {
    case 'managed':
      return 'This coding run used Vostrel’s managed allowance or credits';
    case 'subscription':
      return `This turn used ${name} through your ${subscription}`;
    case 'api_key':
      return `This turn used ${name} with your ${apiKey}`;
    default:
      return `This turn used ${name}, but the authentication method could not be determined`;
  }
}

/**
 * Null provenance and provenance without a source give different texts: the first names only the
 * agent, the second says that the authentication is undetermined. The executor takes precedence
 * over the agent: 'claude' with executor 'codex' and source 'api_key' gives "This turn used Codex
 * with your OpenAI API key".
 */
export const codingAgentExplanation = (
  agent: CodingAgentKind,
  provenance: CredentialProvenance | null,
): string =>
  provenance
    ? credentialExplanation(provenance.executor ?? agent, provenance.credential_source)
    : `This turn used ${getCodingAgentName(agent)} as its coding agent`;

export interface AutoModel {
  label: string;
  provider: string;
  effort?: string | null;
}

/**
 * An effort without a label is left out, while 'xhigh' adds "Reasoning: Extra high".
 */
export function autoModelExplanation({ effort }: AutoModel): string {
  const label = effortLabel(effort);
  return label ? `Chosen by Auto · Reasoning: ${label}` : 'Chosen by Auto';
}
