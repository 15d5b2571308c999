/*
 * Shows two rows of tabs that work: one whose tabs can be reordered and closed, and one that
 * switches between pages of content. Each row keeps its state in its own component, so using one
 * doesn't affect the other. In the first row, clicks, the Delete key and the strip's reordering
 * callback all update the same list of labels, from which the buttons are drawn again.
 */
import { Plus, X } from 'lucide-react';
import { useState } from 'react';
import {
  Button,
  Icon,
  RightRailTabStrip,
  TabIndicator,
  Tabs,
  TabsContent,
  TabsList,
  TabsTrigger,
} from '..';
import { ComponentSample } from './specimen';

/**
 * A label serves as the tab's text, its React key and its instance id, so two tabs must not share
 * one.
 */
const initialTabs = [
  'Checkout',
  'Design system',
  'Marketing site',
  'Telemetry pipeline',
  'Mobile app',
  'Billing',
  'Search index',
  'Documentation',
  'Internal tools',
];

function ProjectTabs() {
  const [tabs, setTabs] = useState(initialTabs);
  const [active, setActive] = useState('Checkout');
  // Closing an inactive tab leaves the active one alone. Closing the active tab activates the
  // first that is left: without "Checkout", that is "Design system". After the last tab is closed,
  // no label is left and `active` becomes an empty string.
  const close = (closed: string) => {
    const left = tabs.filter((tab) => tab !== closed);
    setTabs(left);
    if (closed === active) setActive(left[0] ?? '');
  };
  return (
    <RightRailTabStrip
      ariaLabel="Open projects"
      activeInstanceId={active}
      onReorderInstances={setTabs}
      scrollControlsPosition="end"
      trailing={
        <Button variant="ghost" size="icon-sm" aria-label="Open a new tab">
          <Icon icon={Plus} />
        </Button>
      }
    >
      {tabs.map((tab) => (
        <button
          key={tab}
          type="button"
          role="tab"
          aria-selected={tab === active}
          aria-keyshortcuts="Delete"
          data-side-panel-tab-instance-id={tab}
          onClick={() => setActive(tab)}
          onKeyDown={(event) => event.key === 'Delete' && close(tab)}
        >
          <span className="path">{tab}</span>
          {/* Only for the mouse, because a tab can't contain another element that takes the focus. The keyboard has
              the Delete key. */}
          <span
            aria-hidden="true"
            className="right-rail-panel__tab-close"
            onClick={(event) => {
              // Without this, the click would go on to the tab's own `onClick`, which would make
              // the tab that was just closed the active one and undo the choice made in `close`.
              event.stopPropagation();
              close(tab);
            }}
          >
            <Icon icon={X} size={12} />
          </span>
        </button>
      ))}
    </RightRailTabStrip>
  );
}

/** Tabs with a line under the active one. */
function PullRequestTabs() {
  // Both `Tabs` and `TabIndicator` receive this value, which keeps the line under the tab whose
  // content is shown.
  const [active, setActive] = useState('overview');
  // The keys link each trigger to its content, and their order here is the order of the tabs.
  const tabs = { overview: 'Overview', files: 'Files 12', checks: 'Checks', activity: 'Activity' };
  return (
    <Tabs value={active} onValueChange={setActive}>
      <TabsList aria-label="Pull request">
        {Object.entries(tabs).map(([value, label]) => (
          <TabsTrigger key={value} value={value}>
            {label}
          </TabsTrigger>
        ))}
        <TabIndicator activeValue={active} />
      </TabsList>
      {Object.entries(tabs).map(([value, label]) => (
        <TabsContent key={value} value={value} className="tab-page">
          {label}
        </TabsContent>
      ))}
    </Tabs>
  );
}

export function TabComponentSamples() {
  return (
    <>
      <ComponentSample
        name="RightRailTabStrip"
        note="Drag a tab to move it; Delete closes it."
        stacked
      >
        <ProjectTabs />
      </ComponentSample>
      <ComponentSample
        name="TabsList"
        note="A narrow one scrolls; a line marks the active tab."
        stacked
      >
        <PullRequestTabs />
      </ComponentSample>
    </>
  );
}
