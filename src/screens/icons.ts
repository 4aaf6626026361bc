/** The icon font. Configuration files name its icons, as "fa-home" or "home". */
import 'font-awesome/css/font-awesome.css';
import { warn } from '../foundation/util/log.ts';

// Now rather than with the first icon: that may be the one of an alert that the network is gone.
document.fonts.load('1em FontAwesome').catch(warn);
