export { closeServices } from './close-services';
export { createServices } from './create-services';
export { QUIT_ORDER } from './quit-order';
export { SERVICES } from './start-order';
