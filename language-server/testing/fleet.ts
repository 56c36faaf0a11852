/**
 * Builds a small set of metadata files in memory, as a map from relative path to XML text, out of
 * string helpers that nest: method texts go into a source block, and that goes into an element.
 * Names overlap on purpose of the lookup rules: Vehicle is a table and a form, Yes belongs to two
 * enums, and Speed is defined as 130 in Limits and 5 in Pricing. The bindings refer to the tables
 * Vehicle and Driver by name, so they need the first map beside them. Text is inserted without
 * escaping, so names and inner markup must already be valid XML.
 */
const xml = (type: string, name: string, inner: string) =>
  `<?xml version="1.0" encoding="utf-8"?>\n<${type}>\n\t<Name>${name}</Name>\n${inner}\n</${type}>\n`

/**
 * The name of each method is the first word directly followed by an opening bracket: "public
 * static Vehicle find(VehicleId _id)" gives "find". A text in which an attribute with brackets
 * came first would be named after that attribute, and one without such a word would be named
 * "undefined". CDATA lets the X++ code hold characters such as "<" and "&" as they are, but the
 * code must not contain the sequence that ends a CDATA section.
 */
const source = (declaration: string, ...methods: string[]) =>
  `<SourceCode>\n<Declaration><![CDATA[\n${declaration}\n]]></Declaration>\n<Methods>\n${methods
    .map(
      (text) =>
        `<Method>\n<Name>${/(\w+)\(/.exec(text)?.[1]}</Name>\n<Source><![CDATA[\n${text}\n]]></Source>\n</Method>`,
    )
    .join('\n')}\n</Methods>\n</SourceCode>`

/**
 * The name fills only the element's own name; the declaration has to repeat it, since nothing here
 * compares the two. Methods can be left out, as FleetTestCase does, which leaves an empty method
 * list.
 */
export const axClass = (name: string, declaration: string, ...methods: string[]) =>
  xml('AxClass', name, source(declaration, ...methods))

/**
 * Values keep the order of the arguments and carry a name only, with no number.
 */
const enumOf = (name: string, ...values: string[]) =>
  xml(
    'AxEnum',
    name,
    `<EnumValues>\n${values.map((value) => `<AxEnumValue>\n<Name>${value}</Name>\n</AxEnumValue>`).join('\n')}\n</EnumValues>`,
  )

/** A small metadata folder: relative path and text of each file. */
export const FLEET: Record<string, string> = {
  'Fleet/Fleet/AxTable/Vehicle.xml': xml(
    'AxTable',
    'Vehicle',
    `${source(
      'public class Vehicle extends common\n{\n}',
      '    public static Vehicle find(VehicleId _id)\n    {\n        return null;\n    }',
      '    public void insert()\n    {\n        super();\n    }',
    )}
<FieldGroups><AxTableFieldGroup><Name>Overview</Name></AxTableFieldGroup></FieldGroups>
<Fields>
<AxTableField><Name>Rate</Name></AxTableField>
<AxTableField><Name>VehicleId</Name><ExtendedDataType>VehicleId</ExtendedDataType></AxTableField>
</Fields>
<Indexes><AxTableIndex><Name>RateIdx</Name></AxTableIndex></Indexes>`,
  ),
  'Fleet/Fleet/AxTable/Driver.xml': xml(
    'AxTable',
    'Driver',
    source('public class Driver extends common\n{\n}', '    public void insert()\n    {\n    }'),
  ),
  'Fleet/Fleet/AxForm/Vehicle.xml': xml(
    'AxForm',
    'Vehicle',
    `<SourceCode>
<Methods>
<Method><Name>classDeclaration</Name><Source><![CDATA[
class Vehicle extends FormRun { NightPricing night; }
]]></Source></Method>
<Method><Name>refresh</Name><Source><![CDATA[
void refresh() { }
]]></Source></Method>
</Methods>
</SourceCode>`,
  ),
  'Fleet/Fleet/AxEdt/VehicleId.xml': xml('AxEdt', 'VehicleId', '<ReferenceTable>Vehicle</ReferenceTable>'),
  'Fleet/Fleet/AxEnum/Answer.xml': enumOf('Answer', 'Maybe', 'Yes'),
  'Fleet/Fleet/AxEnum/NoYes.xml': enumOf('NoYes', 'No', 'Yes'),
  'Fleet/Fleet/AxMacroDictionary/Limits.xml': xml(
    'AxMacroDictionary',
    'Limits',
    '<Source>#define.Speed(130)</Source>',
  ),
  'Fleet/Fleet/AxClass/Pricing.xml': axClass(
    'Pricing',
    'public class Pricing\n{\n    #define.Speed(5)\n    Vehicle vehicle;\n    int a, b;\n}',
    '    public real price(Vehicle _vehicle)\n    {\n        return _vehicle.Rate;\n    }',
  ),
  'Fleet/Fleet/AxClass/NightPricing.xml': axClass(
    'NightPricing',
    'public class NightPricing extends Pricing\n{\n}',
    '    public void run()\n    {\n        this.Price(null); // the price by night\n    }',
  ),
  'Fleet/Fleet/AxClass/Vehicle_Fleet_Extension.xml': axClass(
    'Vehicle_Fleet_Extension',
    '[\n    ExtensionOf( TableStr (Vehicle) )\n]\nfinal class Vehicle_Fleet_Extension\n{\n}',
    '    public void park()\n    {\n    }',
    '    public void update()\n    {\n        next update();\n    }',
  ),
  'Fleet/Fleet/AxClass/FleetTestCase.xml': axClass(
    'FleetTestCase',
    'public class FleetTestCase extends SysTestCase\n{\n}',
  ),
}

/**
 * The control's name comes from the data source alone, so all controls made for Cars are called
 * Cars_control; tell them apart by their member, not by name. The member is ready-made markup
 * placed before the data source, and it can name a different source of its own: one control
 * filters on Cars while its data source is Others, and another does the reverse.
 */
const control = (member: string, dataSource: string) =>
  `<AxFormControl><Name>${dataSource}_control</Name>${member}<DataSource>${dataSource}</DataSource></AxFormControl>`

/** Elements that show the fields and methods of `FLEET`'s tables. */
export const FLEET_BINDINGS: Record<string, string> = {
  'Fleet/Fleet/AxForm/Rates.xml': xml(
    'AxForm',
    'Rates',
    `<SourceCode><DataSources><DataSource><Name>Cars</Name><Methods>
<Method><Name>age</Name><Source><![CDATA[display int age() { }]]></Source></Method>
</Methods><Fields><Field><DataField>Rate</DataField><Methods>
<Method><Name>modified</Name><Source><![CDATA[void modified() { }]]></Source></Method>
</Methods></Field></Fields></DataSource></DataSources></SourceCode>
<DataSources>
<AxFormDataSource><Name>Cars</Name><Table>Vehicle</Table><Fields>
<AxFormDataSourceField><DataField>Rate</DataField></AxFormDataSourceField>
</Fields><CounterField>Rate</CounterField></AxFormDataSource>
<AxFormDataSource><Name>Others</Name><Table>Driver</Table></AxFormDataSource>
</DataSources>
<Design><Controls>
${control('<DataField>Rate</DataField>', 'Cars')}
${control('<DataField>Rate</DataField>', 'Others')}
${control('<FilterDataSource>Cars</FilterDataSource><FilterField>Rate</FilterField>', 'Others')}
${control('<FilterDataSource>Others</FilterDataSource><FilterField>Rate</FilterField>', 'Cars')}
${control('<DataMethod>rate</DataMethod>', 'Cars')}
${control('<DataMethod>park</DataMethod>', 'Cars')}
${control('<DataMethod>age</DataMethod>', 'Cars')}
${control('<DataMethod>Show::color</DataMethod>', 'Cars')}
</Controls></Design>`,
  ),
  'Fleet/Fleet/AxFormExtension/Rates.Fleet.xml': xml(
    'AxFormExtension',
    'Rates.Fleet',
    `<Controls>${control('<DataField>Rate</DataField>', 'Cars')}</Controls>`,
  ),
  'Fleet/Fleet/AxQuery/Cheap.xml': xml(
    'AxQuery',
    'Cheap',
    `<DataSources><AxQuerySimpleRootDataSource><Name>Car</Name><Table>Vehicle</Table><Ranges>
<AxQuerySimpleDataSourceRange><Name>Rate</Name><Field>Rate</Field></AxQuerySimpleDataSourceRange>
</Ranges></AxQuerySimpleRootDataSource></DataSources>`,
  ),
  'Fleet/Fleet/AxView/CheapView.xml': xml(
    'AxView',
    'CheapView',
    `<Query>Cheap</Query>
<Fields>
<AxViewField><Name>Rate</Name><DataField>Rate</DataField><DataSource>Car</DataSource></AxViewField>
</Fields>`,
  ),
}
