/*
 * Publishes the event classes and callback functions under dotted names as a side effect of being
 * imported, for code that looks them up by name.
 */
import { publishAll } from '../names/names.ts';
import { Binder } from './binder.ts';
import { QelEvent, StaticEvent, StaticEventHandler } from './event.ts';
import { EventManager, EventPriority } from './event-manager.ts';
import { addCallback, clearCallbacks, removeCallback } from './named-callbacks.ts';
import { CollectionChangedAction, ObservableCollection, ObservableObject } from './observable-collection.ts';

// `QelEvent` is published as `Event`; a class of that name would hide the platform's own within
// its module.
publishAll('Qel.Core', { Event: QelEvent, StaticEvent, StaticEventHandler });
publishAll('Qel.Util', { EventManager, EventPriority });
publishAll('Qel.Core.Collections', { CollectionChangedAction, ObservableCollection, ObservableObject });
publishAll('Qel.Toolkit.UI', { Binder, addCallback, removeCallback, clearCallbacks });
