import type { ReactNode } from 'react';
import { TabIndicator, Tabs, TabsContent, TabsList, TabsTrigger } from '../../kit';

export type PublishTab = 'overview' | 'environment';

interface PublishPanelTabsProps {
  active: PublishTab;
  onChange(tab: PublishTab): void;
  overview: ReactNode;
  /** The content of the tab for environment variables. Undefined until an app has been published. */
  environment?: ReactNode;
}

/** The tabs of the publishing panel. The environment tab is disabled until an app has been live. */
export function PublishPanelTabs({
  active,
  onChange,
  overview,
  environment,
}: PublishPanelTabsProps) {
  return (
    <Tabs
      className="publish-tabs"
      value={active}
      onValueChange={(value) => onChange(value === 'environment' ? value : 'overview')}
    >
      <TabsList aria-label="Publish">
        <TabsTrigger value="overview">Overview</TabsTrigger>
        <TabsTrigger
          value="environment"
          disabled={!environment}
          title={environment ? undefined : 'Environment settings unlock after the first live run'}
        >
          Environment
        </TabsTrigger>
        <TabIndicator activeValue={active} />
      </TabsList>
      {/* Both tabs stay in the document. They keep typed text and dismissed messages, even if an agent's publish
          switches tabs. */}
      <TabsContent value="overview" forceMount hidden={active !== 'overview'}>
        {overview}
      </TabsContent>
      <TabsContent
        value="environment"
        className="publish-environment"
        forceMount
        hidden={active !== 'environment'}
      >
        {environment}
      </TabsContent>
    </Tabs>
  );
}
