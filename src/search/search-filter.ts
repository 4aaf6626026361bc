/**
 * Whether the user searches for parcel numbers. The choice is read from the page, where the search bar marks the chosen
 * item.
 */
export function isSearchingParcelNumbers(): boolean {
  const items = [...document.getElementsByName('locate-filter')];
  return items.find((item) => item.getAttribute('value') === 'checked')?.id === 'apn-locate';
}
