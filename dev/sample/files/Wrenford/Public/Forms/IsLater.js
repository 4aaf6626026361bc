// Whether the field is later than the one that the parameter "than" names.
var other = dictionary[params.than];
return !other || dictionary[fieldName] > other;
