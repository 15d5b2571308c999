/*
 * Renders a row of logo badges, each with a tooltip: first the automatically chosen model, then
 * one badge per coding agent. The labels and sentences come from the explanation functions, and
 * ModelBadge presents both kinds in the same way.
 */
import type { ReactNode } from 'react';
import {
  ClaudeLogo,
  iconSizes,
  OpenAILogo,
  ProviderLogo,
  Tooltip,
  TooltipContent,
  TooltipProvider,
  TooltipTrigger,
} from '../../kit';
import type { CodingAgentUse } from './find-coding-agents';
import {
  type AutoModel,
  autoModelExplanation,
  codingAgentExplanation,
  credentialSourceLabel,
  getCodingAgentName,
} from './model-explanations';
import './response-footer.css';

const TOOLTIP_DELAY_MS = 250;

interface ModelBadgeProps {
  label: string;
  explanation: string;
  children: ReactNode;
}

/**
 * The visible content is only a logo, so the aria-label has to carry both the label and the
 * explanation for screen readers.
 */
function ModelBadge({ label, explanation, children }: ModelBadgeProps) {
  return (
    <Tooltip>
      <TooltipTrigger type="button" className="model-badge" aria-label={`${label}. ${explanation}`}>
        {children}
      </TooltipTrigger>
      <TooltipContent side="top" sideOffset={8}>
        <strong>{label}</strong>
        <p>{explanation}</p>
      </TooltipContent>
    </Tooltip>
  );
}

interface ResponseModelBadgesProps {
  autoModel?: AutoModel | null;
  /**
   * Must hold each agent at most once, because the agent serves as the React key.
   */
  codingAgents: readonly CodingAgentUse[];
}

/** Shows the automatically selected model and the coding agents that worked on an answer. */
export function ResponseModelBadges({ autoModel, codingAgents }: ResponseModelBadgesProps) {
  // Returns early so that no empty labelled group is left on the page.
  if (!autoModel && codingAgents.length === 0) return null;
  return (
    <TooltipProvider delayDuration={TOOLTIP_DELAY_MS}>
      {/* biome-ignore lint/a11y/useSemanticElements: a fieldset is only meant for forms */}
      <div className="response-models" role="group" aria-label="Model and coding agents used">
        {autoModel && (
          <ModelBadge label={autoModel.label} explanation={autoModelExplanation(autoModel)}>
            <ProviderLogo provider={autoModel.provider} size={iconSizes.xs} />
          </ModelBadge>
        )}
        {codingAgents.map(({ agent, provenance }) => {
          // Each agent other than 'claude' gets the OpenAI logo, so a further agent kind needs its
          // own case here.
          const Logo = agent === 'claude' ? ClaudeLogo : OpenAILogo;
          // Stays null without provenance, and the filter below then drops it: the label is
          // "Codex" instead of "Codex · API key".
          const source = provenance && credentialSourceLabel(provenance);
          return (
            <ModelBadge
              key={agent}
              label={[getCodingAgentName(agent), source].filter(Boolean).join(' · ')}
              explanation={codingAgentExplanation(agent, provenance)}
            >
              <Logo size={iconSizes.xs} />
            </ModelBadge>
          );
        })}
      </div>
    </TooltipProvider>
  );
}
