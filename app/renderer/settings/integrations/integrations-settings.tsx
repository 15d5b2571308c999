import { SectionHeader } from '../section-layout';

/** No service can be connected yet. */
export const IntegrationsSettings = () => (
  <>
    <SectionHeader title="Integrations" description="Connect the services you use with Vostrel." />
    <p className="settings__block">Other integrations will appear here when available.</p>
  </>
);
