/**
 * Reads the platform at each call; 'MacIntel', for example, counts as a Mac.
 */
export const onMac = () => navigator.platform.startsWith('Mac');
