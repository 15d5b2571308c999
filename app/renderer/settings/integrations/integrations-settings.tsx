import { SectionHeader } from '../section-layout';

/** The section for services that can be connected. There are none yet. */
export const IntegrationsSettings = () => (
  <>
    <SectionHeader title="Integrations" description="Connect the services you use with Vostrel." />
    <p className="settings__block">Other integrations will appear here when available.</p>
  </>
);
