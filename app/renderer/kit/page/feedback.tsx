/*
 * Shows toasts, error banners, cards and empty states as samples, grouped under one
 * ComponentSample per component. The two tables, toasts and emptyStates, are turned into buttons
 * and panels by mapping over their entries, so a new entry shows up without a change to the
 * markup. Toasts are raised through the shared toast function and need a mounted Toaster, which
 * page.tsx supplies beside the page. State is kept in TechnicalDetails alone; the other banners
 * get fixed props.
 */
import { KeyRound } from 'lucide-react';
import { useState } from 'react';
import {
  Button,
  Card,
  CardDescription,
  CardHeader,
  CardTitle,
  EmptyState,
  ErrorBanner,
  Icon,
  toast,
} from '..';
import type { EmptyStateKind, emptyStateArtwork } from '../empty-state-artwork';
import { ComponentSample } from './specimen';

/**
 * Shared handler for buttons that are there to be looked at: pressing them changes no state in
 * this module.
 */
const ignore = () => {};

/**
 * Each tuple is title, then description, and the sample destructures it in that order. The Record
 * type demands an entry for each kind except 'notifications', so a kind added to EmptyStateKind
 * fails the type check until it gets its texts here. The order of the entries is the order on the
 * page.
 */
const emptyStates: Record<Exclude<EmptyStateKind, 'notifications'>, [string, string]> = {
  browser: ['Nothing open yet', 'Start a preview or type an address.'],
  deployment: ['Not published', 'Publish this project to get an address to share.'],
  files: ['No files', 'Files of this project show here.'],
  diff: ['No changes', 'Edits that agents or you make show here.'],
  subagents: ['No agents at work', 'Agents that run beside this chat show here.'],
  'background-tasks': ['No background tasks', 'Servers and long commands show here.'],
  notification: ['You are up to date', 'Invitations and mentions show here.'],
  'generic-error': ['Could not load the changes', 'The connection was lost. Try again.'],
};

/** An error message with details that can be expanded. */
function TechnicalDetails() {
  // The caller owns this flag; the banner gets it as `expanded`, along with a label that follows
  // it. The details are passed as children in both states, so hiding them is left to ErrorBanner.
  // The `controls` value must stay equal to the id of the pre element, and since that id is fixed,
  // rendering this component twice on a page would duplicate it.
  const [expanded, setExpanded] = useState(false);
  return (
    <ErrorBanner
      title="The agent stopped"
      description="The model provider did not answer in time. Nothing was lost."
      action={{ label: 'Try again', onClick: ignore, variant: 'primary', size: 'sm' }}
      disclosureAction={{
        label: expanded ? 'Hide details' : 'Technical details',
        // Starting from false, the first click gives true and the label 'Hide details', the second
        // gives false and 'Technical details' again.
        onClick: () => setExpanded(!expanded),
        expanded,
        controls: 'technical-details',
      }}
      onDismiss={ignore}
    >
      <pre id="technical-details" className="details">
        {'request req_7f2c timed out after 60 s\nat provider.complete (runtime)'}
      </pre>
    </ErrorBanner>
  );
}

const undo = { label: 'Undo', onClick: ignore };

/**
 * Each key serves as the React key and as the visible end of a button's label. The calls are
 * wrapped in functions so that a toast is raised on click and not while the module loads.
 */
const toasts = {
  info: () => toast.info('Finishing desktop setup.'),
  success: () => toast.success('Folder linked to Checkout.'),
  warning: () => toast.warning('The folder was linked, but not backed up.'),
  error: () => toast.error('Could not link the folder.', { description: 'It belongs to Billing.' }),
  // No later call here updates or dismisses this toast, so the duration is the one limit the
  // caller sets on it.
  loading: () => toast.loading('Importing the project…', { duration: 4000 }),
  'with an action': () => toast('Chat archived', { action: undo }),
};

/**
 * The click event reaches the toast functions as an argument, but they take no parameters and
 * ignore it. Object.entries widens the keys of emptyStates to string, hence the unchecked cast of
 * `kind`; emptyStateArtwork is imported as a type for that cast alone and adds no runtime import.
 * The 'generic-error' entry gets a button, while the other kinds pass false as their actions.
 */
export function ToastAndBannerSamples() {
  return (
    <>
      <ComponentSample name="Toaster" note="At the window's lower right.">
        {Object.entries(toasts).map(([label, show]) => (
          <Button key={label} variant="outline" onClick={show}>
            Toast: {label}
          </Button>
        ))}
      </ComponentSample>
      <ComponentSample name="ErrorBanner" stacked>
        <ErrorBanner
          title="Your changes could not be saved."
          action={{ label: 'Try again', onClick: ignore }}
          onDismiss={ignore}
        />
        <ErrorBanner
          tone="warning"
          title="You are low on credits."
          action={{ label: 'Upgrade', onClick: ignore, variant: 'primary', size: 'sm' }}
          secondaryAction={{ label: 'Later', onClick: ignore, variant: 'secondary', size: 'sm' }}
        />
        <ErrorBanner tone="info" loading title="Restoring the connection…" />
        <ErrorBanner tone="success" title="Published to production." onDismiss={ignore} />
        <ErrorBanner
          tone="info"
          icon={<Icon icon={KeyRound} />}
          title="Connect a model provider"
          description="Agents need one to work. Your keys stay on this computer."
          action={{ label: 'Open settings', onClick: ignore, variant: 'secondary', size: 'sm' }}
        />
        <TechnicalDetails />
        <div className="narrow">
          <ErrorBanner
            tone="warning"
            title="This branch is behind main by 14 commits, and two files changed on both sides."
            action={{ label: 'Update branch', onClick: ignore, variant: 'secondary', size: 'sm' }}
            onDismiss={ignore}
          />
        </div>
        {(['error', 'warning', 'info', 'success'] as const).map((tone) => (
          <ErrorBanner
            key={tone}
            tone={tone}
            className="error-banner--soft"
            title={`The soft look of ${tone}`}
            action={{ label: 'Show', onClick: ignore }}
            onDismiss={ignore}
          />
        ))}
      </ComponentSample>
      <ComponentSample name="Card">
        <div className="cards">
          <Card>
            <CardHeader>
              <CardTitle>Release checklist</CardTitle>
              <CardDescription>Markdown · 4 kB</CardDescription>
            </CardHeader>
          </Card>
        </div>
      </ComponentSample>
      <ComponentSample name="EmptyState">
        <div className="empty-states">
          {Object.entries(emptyStates).map(([kind, [title, description]]) => (
            <EmptyState
              key={kind}
              kind={kind as keyof typeof emptyStateArtwork}
              title={title}
              description={description}
              actions={
                kind === 'generic-error' && (
                  <Button variant="outline" size="sm">
                    Try again
                  </Button>
                )
              }
            />
          ))}
        </div>
      </ComponentSample>
    </>
  );
}
