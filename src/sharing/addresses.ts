/** Capital letters make no other address. */
export const isSameAddress = (one = '', other = '') => one.toLowerCase() === other.toLowerCase();
