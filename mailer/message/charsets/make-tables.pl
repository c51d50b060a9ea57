#!/usr/bin/perl
# Prints CharsetTables.cpp: the character sets that neither ICU nor the C library has, from Perl's own tables.
# The build runs it. CharsetTables.h describes the format.
use strict;
use warnings;
use Encode ();

my @codes = (0x20 .. 0xFF);
for my $lead (0x81 .. 0xFE) {
    push @codes, map { $lead << 8 | $_ } 0x40 .. 0xFE;
}

print "#include \"message/charsets/CharsetTables.h\"\n\nnamespace mailer::detail {\n\n";
my $rows = '';
for my $name (qw(MacArabic MacHebrew MacJapanese MacKorean MacChineseSimp MacChineseTrad Big5-ETen)) {
    my $encoding = Encode::find_encoding($name) or die "Perl has no table for $name\n";
    my ($previous, %singles, @runs) = (0);
    for my $code (@codes) {
        next if $singles{$code >> 8};
        my $bytes = pack $code > 0xFF ? 'n' : 'C', $code;
        my $text = $encoding->decode($bytes, Encode::FB_QUIET);
        # The sets for Arabic and Hebrew have some ASCII characters once for each direction, and Perl only one of them.
        ($text, $bytes) = (chr $code, '') if $text eq '' and $code < 0x7F;
        next if $text eq '' or $bytes ne '';
        # Apple marks variants with private characters, which mean nothing to other fonts.
        my $is_variant = $text =~ s/[\x{F860}-\x{F87F}]//g;
        my @units = unpack 'n*', Encode::encode('UTF-16BE', $text);
        unshift @units, scalar @units if $is_variant or @units > 1;
        push @runs, {code => $code, count => 0, units => []} if $code != $previous + 1;
        $runs[-1]{count}++;
        push @{$runs[-1]{units}}, @units;
        $singles{$code} = 1;
        $previous = $code;
    }
    (my $variable = $name) =~ s/\W//g;
    print "constexpr char16_t k$variable\[] = {\n";
    print join(',', $_->{code}, $_->{count}, @{$_->{units}}), ",\n" for @runs;
    print "};\n\n";
    $rows .= "    {\"$name\", k$variable},\n";
}
print "const std::vector<CharsetTable>& CharsetTables() {\n";
print "    static const std::vector<CharsetTable> tables = {\n$rows    };\n    return tables;\n}\n\n}\n";
