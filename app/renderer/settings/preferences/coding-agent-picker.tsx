/*
 * Lets the user pick the default coding agent from a fixed list. The selected value belongs to the
 * parent, which receives each new choice through onChange.
 */
import { ClaudeLogo, OpenAILogo } from '../../kit';
import type { UserPreferences } from '../../services/session/user-preferences';
import { SelectField, type SelectOption } from '../select-field';

type CodingAgent = UserPreferences['default_coding_agent'];

const codingAgents: SelectOption<CodingAgent>[] = [
  {
    value: 'claude',
    label: 'Claude',
    icon: <ClaudeLogo size={14} />,
    help: 'Use Claude coding in Claude conversations.',
  },
  {
    value: 'codex',
    label: 'Codex',
    icon: <OpenAILogo size={14} />,
    help: 'Use the OpenAI Codex CLI runtime.',
  },
];

interface CodingAgentPickerProps {
  value: CodingAgent;
  onChange(agent: CodingAgent): void;
  disabled?: boolean;
  isSaving?: boolean;
}

/**
 * isSaving is taken out of the props because it also changes the title. The remaining props go to
 * the field unchanged.
 */
export const CodingAgentPicker = ({ isSaving = false, ...field }: CodingAgentPickerProps) => (
  <SelectField
    menuLabel="CODING AGENT"
    hasHeading
    title={isSaving ? 'Saving coding agent' : 'Coding agent'}
    options={codingAgents}
    isSaving={isSaving}
    {...field}
  />
);
