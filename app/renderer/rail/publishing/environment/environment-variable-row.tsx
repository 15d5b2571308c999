/*
 * Draws one environment variable as a list item, with its name, some facts about it and a mark for
 * whether it is configured. The button needs both a callback and the source `user`, so generated
 * and provisioned variables don't get one even if the parent passes `onReplace`.
 */
import { Check } from 'lucide-react';
import { Badge, Button, Icon } from '../../../kit';
import type { EnvironmentVariable } from '../../../services/cloud/deployments/app-environment';

/**
 * The `Record` type makes the compiler demand a label for each possible source.
 */
const SOURCES: Record<EnvironmentVariable['source'], string> = {
  generated: 'Generated',
  user: 'User Supplied',
  provisioned: 'Provisioned',
};

interface EnvironmentVariableRowProps {
  variable: EnvironmentVariable;
  /** Null if the user isn't allowed to change the value. */
  onReplace: (() => void) | null;
}

/** Shows whether an environment variable has a value, with a button to replace the value. */
export function EnvironmentVariableRow({ variable, onReplace }: EnvironmentVariableRowProps) {
  const { name, required, source, configured, provider } = variable;
  // Without a provider, the filter leaves no stray separator: “Required · User Supplied”.
  const facts = [required ? 'Required' : 'Optional', SOURCES[source], provider].filter(Boolean);
  return (
    <li className="environment-variable" data-configured={configured}>
      {configured ? <Icon icon={Check} /> : <i className="environment-variable__dot" />}
      <div>
        <code>{name}</code>
        {configured ? <span className="visually-hidden">Configured</span> : <Badge>Missing</Badge>}
        <small>{facts.join(' · ')}</small>
      </div>
      {onReplace && source === 'user' && (
        <Button variant="ghost" size="sm" aria-label={`Replace ${name}`} onClick={onReplace}>
          Replace
        </Button>
      )}
    </li>
  );
}
