import { findPlugin } from './runtime.ts';

/** Covers the page with the app's splash image, where the shell has one. */
export function showSplashScreen(): void {
  findPlugin('navigator.splashscreen')?.show();
}

/** The size of a panel that leaves a little of what lies behind it in view. */
export function mostOfScreen(): { width: string; height: string } {
  const mostOf = (length: number) => `${Math.floor(length * 0.8)}px`;
  return { width: mostOf(screen.width), height: mostOf(screen.height) };
}

/** Calls back each time the on-screen keyboard has gone; gives the function that ends it. */
export function watchKeyboardHidden(callback: () => void): () => void {
  // One name for each generation of the keyboard plugin; a phone raises only one of them.
  const names = ['keyboardDidHide', 'native.keyboardhide'];
  const listener = () => callback();
  for (const name of names) window.addEventListener(name, listener);
  return () => {
    for (const name of names) window.removeEventListener(name, listener);
  };
}

/** Keeps the bar with "Done" and the field arrows above the keyboard, on phones that have one. */
export function showKeyboardBar(): void {
  findPlugin('Keyboard')?.hideFormAccessoryBar?.(false);
  findPlugin('cordova.plugins.Keyboard')?.hideKeyboardAccessoryBar?.(false);
}
